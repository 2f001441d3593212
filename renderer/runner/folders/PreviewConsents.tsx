import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { ifReads, record, rows } from '../../../shared/reading/read.ts';
import { displayText, text } from '../../../shared/reading/values.ts';
import { Button } from '../../design/Button.tsx';
import { CardRow } from '../../design/Card.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { isGone, part, useAction } from '../../page/answers.ts';
import { isOutOfReach, useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { folderWords } from './folderWords.ts';

const readConsents = record({
  consents: rows(record({ consentId: text(512), command: ifReads(displayText(300)) })),
}); // assumed

/** Previews of a folder that start without a question, since the person allowed it once. */
export function PreviewConsents({ bindingId }: { bindingId: string }) {
  const t = useWords(folderWords);
  const held = useAnswer(
    () =>
      part(
        api.core.localRunnerRelayRequest(localRunnerRoutes.previewConsents.path({ bindingId })),
        ({ payload }) => readConsents(payload)?.consents,
      ),
    bindingId,
  );
  const forgetting = useAction(
    (consentId: string) =>
      api.core.localRunnerRelayRequest(localRunnerRoutes.previewConsent.path({ bindingId, consentId }), {
        method: 'DELETE',
      }),
    consentId => isGone(held.again, one => one.consentId === consentId),
    held.again,
  );
  const { answer } = held;
  // That none is listed must not look as if there were none.
  if (isOutOfReach(held)) {
    return (
      <>
        <h2>{t.previewsByThemselves}</h2>
        <Answered of={held}>{() => null}</Answered>
      </>
    );
  }
  if (!answer?.length) return null;
  return (
    <>
      <h2>{t.previewsByThemselves}</h2>
      {answer.map(({ consentId, command }) => (
        <CardRow key={consentId} label={command ?? t.previewOfFiles}>
          <Button size="small" disabled={forgetting.isBusy} onClick={() => void forgetting.run(consentId)}>
            {t.forget}
          </Button>
        </CardRow>
      ))}
      <Refused refusal={forgetting.refusal}>{t.notForgotten}</Refused>
    </>
  );
}
