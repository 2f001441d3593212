/** What a person gave an agent to do. */
import { useRef, useState } from 'react';
import { readDelegations, readTimeline } from '../../../core-adapter/knowledge/agentFacts.ts';
import { DELEGATION_FILTERS } from '../../../core-contracts/knowledge/agentRoutes.ts';
import { ifReads, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { Button } from '../../design/Button.tsx';
import { TasksIcon } from '../../design/icons.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Tabs } from '../../design/Tabs.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { openView } from '../../page/openView.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { route } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import '../parts/Knowledge.css';
import { askAgent, useMoment } from './area.ts';
import { areaWords } from './areaWords.ts';

type Filter = (typeof DELEGATION_FILTERS)[number];

export function Delegations({ veskId }: { veskId: string }) {
  const t = useWords(areaWords);
  const moment = useMoment();
  const [status, setStatus] = useState<Filter>('all');
  const hasAny = useRef(false);
  const asked = useAnswer(
    () => part(askAgent('space.delegations', { veskId, status }), readDelegations),
    `${veskId} ${status}`,
  );
  // Who never gave it anything needs no filter.
  hasAny.current ||= (asked.answer?.delegations.length ?? 0) > 0;
  if (!hasAny.current) return null;
  const words = (one: string) => DELEGATION_FILTERS.find(known => known === one && known !== 'all');
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.delegated}</h2>
      </div>
      <Tabs<Filter>
        label={t.delegated}
        value={status}
        onValue={setStatus}
        tabs={DELEGATION_FILTERS.map(value => ({ value, label: t[value] }))}
      >
        <Answered of={asked} lines={2}>
          {({ delegations }) =>
            delegations.length === 0 ? (
              <Nothing>{t.noneDelegated}</Nothing>
            ) : (
              <Rows isWhole>
                {delegations.map(({ id, title, status, conversationId, at }) => {
                  const known = words(status);
                  return (
                    <Row
                      key={id}
                      is={status === 'needs_user' ? 'turn' : undefined}
                      icon={TasksIcon}
                      title={title}
                      about={[known ? t[known] : status, moment(at)].filter(Boolean).join(' · ')}
                    >
                      <Button
                        size="small"
                        onClick={() =>
                          openView('delegation', { veskId, id, title, ...(conversationId && { conversationId }) })
                        }
                      >
                        {t.look}
                      </Button>
                    </Row>
                  );
                })}
              </Rows>
            )
          }
        </Answered>
      </Tabs>
    </section>
  );
}

const readRef = record({ veskId: text(64), id: text(512), conversationId: ifReads(text(512)) });

export function DelegationView({ of }: ViewProps) {
  const t = useWords(areaWords);
  const moment = useMoment();
  const { veskId, id: delegationId, conversationId } = readRef(of) ?? {};
  const asked = useAnswer(
    () => part(askAgent('space.delegation', { veskId, delegationId }), readTimeline),
    `${veskId} ${delegationId}`,
  );
  return (
    <div className="VaultView">
      {conversationId && (
        <div>
          <Button size="small" onClick={() => route.openChat(conversationId)}>
            {t.openChat}
          </Button>
        </div>
      )}
      <section>
        <h2>{t.steps}</h2>
        <Answered of={asked}>
          {({ steps }) =>
            steps.length === 0 ? (
              <Nothing>{t.noSteps}</Nothing>
            ) : (
              <Rows isWhole>
                {steps.map(({ words, at }, index) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: steps have no names, and only grow at their end.
                  <Row key={index} title={words} about={moment(at)} />
                ))}
              </Rows>
            )
          }
        </Answered>
      </section>
    </div>
  );
}
