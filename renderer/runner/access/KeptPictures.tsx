import { Button } from '../../design/Button.tsx';
import { Section } from '../../design/Card.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { operationAnswer } from '../../page/operation.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { whenOf } from '../../words/dates.ts';
import { fileSize } from '../../words/figures.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { accessWords } from './accessWords.ts';

const SHOWN_RUNS = 20;
/** An older Runner keeps none; of one that is away the page speaks above. */
const SILENT: readonly unknown[] = ['runner_method_unsupported', 'runner_unavailable'];

/** The screenshots that tasks have left on this computer. Whose they are nobody says here, so they aren't shown. */
export function KeptPictures() {
  const t = useWords(accessWords);
  const language = useLanguage();
  const kept = useAnswer(() => operationAnswer(api.localRunner.listEvidence()));
  const deleting = useAction(
    (scope: { all: true } | { runId: string }) => operationAnswer(api.localRunner.clearEvidence(scope)),
    async scope => {
      const now = await kept.again();
      return now && !now.runs.some(({ runId }) => 'all' in scope || runId === scope.runId);
    },
  );
  async function clear(scope: { all: true } | { runId: string }, message: string) {
    const choice = { message, detail: t.deletePicturesAbout, confirmLabel: t.delete, destructive: true };
    if (!(await api.dialog.confirmChoice(choice))) return;
    await deleting.run(scope);
    kept.again();
  }
  if (SILENT.includes(kept.refusal?.code)) return null;
  return (
    <Section title={t.pictures} about={t.picturesAbout}>
      <Answered of={kept} lines={2}>
        {({ runs, usage }) =>
          runs.length === 0 ? (
            <Nothing>{t.noPictures}</Nothing>
          ) : (
            <Rows isWhole>
              <Row title={t.allPictures} about={fileSize(usage.bytes, language)}>
                <Button size="small" busy={deleting.isBusy} onClick={() => void clear({ all: true }, t.deleteAllAsk)}>
                  {t.deleteAll}
                </Button>
              </Row>
              {runs.slice(0, SHOWN_RUNS).map(({ runId, count, bytes, latestAt }) => (
                <Row
                  key={runId}
                  title={t.picturesOf(count)}
                  about={[latestAt && whenOf(latestAt, language), fileSize(bytes, language)]
                    .filter(Boolean)
                    .join(' · ')}
                >
                  <Button
                    size="small"
                    busy={deleting.isBusy}
                    onClick={() => void clear({ runId }, t.deletePicturesAsk(count))}
                  >
                    {t.delete}
                  </Button>
                </Row>
              ))}
            </Rows>
          )
        }
      </Answered>
      <Refused refusal={deleting.refusal}>{t.picturesNotDeleted}</Refused>
    </Section>
  );
}
