import { useEffect } from 'react';
import type { TaskScopeGrant } from '../../core-contracts/runner/approvals/taskScope.ts';
import { Button } from '../design/Button.tsx';
import { Section } from '../design/Card.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Refused } from '../page/Answered.tsx';
import { isGone, useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { placesOf, ruleWords } from '../runner/approvals/approvalWords.ts';
import { api } from '../state/bridge.ts';
import { listed } from '../words/joined.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { projectsWords } from './parts/projectsWords.ts';

const { localRunner } = api;

/** What the person has allowed for one task only, for as long as that goes on. */
export function TaskGrants({ rootId }: { rootId: string }) {
  const t = useWords(projectsWords);
  const { answer, again } = useAnswer(() => operationAnswer(localRunner.listTaskScopes(undefined, rootId)), rootId);
  useEffect(() => localRunner.onTaskScope(again), [again]);
  const active = answer?.filter(({ state }) => state === 'active') ?? [];
  if (active.length === 0) return null;
  return (
    <Section title={t.forTask}>
      <Rows isWhole>
        {active.map(grant => (
          <Grant key={grant.grantId} grant={grant} again={again} />
        ))}
      </Rows>
    </Section>
  );
}

interface GrantProps {
  grant: TaskScopeGrant;
  again(): Promise<readonly TaskScopeGrant[] | null>;
}

function Grant({ grant: { grantId, scopes, operations }, again }: GrantProps) {
  const t = useWords(projectsWords);
  const rules = useWords(ruleWords);
  const language = useLanguage();
  const ending = useAction(
    () => operationAnswer(localRunner.endTaskScope({ grantId })),
    () => isGone(again, one => one.grantId === grantId && one.state === 'active'),
    again,
  );
  return (
    <Row
      title={listed(placesOf({ scopes }, rules), language)}
      about={listed(
        operations.map(operation => rules[operation]),
        language,
      )}
      below={<Refused refusal={ending.refusal}>{t.notEnded}</Refused>}
    >
      <Button size="small" busy={ending.isBusy} onClick={() => void ending.run()}>
        {t.end}
      </Button>
    </Row>
  );
}
