import { useEffect } from 'react';
import { Button } from '../design/Button.tsx';
import { Section } from '../design/Card.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { operationAnswer } from '../page/operation.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api, type Refusal } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import { projectsWords } from './parts/projectsWords.ts';

const { localRunner } = api;

/** Folders for what commands produce: files there are not guarded as the person's own. */
export function OutputFolders({ rootId }: { rootId: string }) {
  const t = useWords(projectsWords);
  const { answer, again } = useAnswer(() => operationAnswer(localRunner.listOutputs(rootId)), rootId);
  useEffect(
    () =>
      localRunner.onChanges(({ rootId: changed, recoverability }) => {
        if (changed === rootId && (recoverability === 'outputs' || recoverability === 'command_facts')) again();
      }),
    [again, rootId],
  );
  const changing = useAction(
    async (path: string, isOutput: boolean): Promise<object | Refusal> => {
      const change = isOutput ? localRunner.registerOutput : localRunner.unregisterOutput;
      return operationAnswer<object>(change(rootId, path));
    },
    async (path, isOutput) => {
      const now = await again();
      return now && now.outputs.some(one => one.path === path) === isOutput;
    },
  );
  const { outputs = [], offered = [], originals = [] } = answer ?? {};
  const rows = [
    ...offered.map(path => ({ path, isOutput: false, about: t.isOffered })),
    ...outputs.map(({ path }) => ({ path, isOutput: true, about: t.isOutput })),
    ...originals.map(({ path }) => ({ path, isOutput: false, about: t.isGuarded })),
  ];
  if (rows.length === 0) return null;
  return (
    <Section title={t.outputs}>
      <Rows isWhole>
        {rows.map(({ path, isOutput, about }) => (
          <Row key={path} title={path} about={about}>
            <Button size="small" busy={changing.isBusy} onClick={() => void changing.run(path, !isOutput).then(again)}>
              {isOutput ? t.guard : t.letWrite}
            </Button>
          </Row>
        ))}
      </Rows>
      <Refused refusal={changing.refusal}>{t.notChanged}</Refused>
    </Section>
  );
}
