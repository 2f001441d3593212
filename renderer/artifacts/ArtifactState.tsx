import { assistantArtifactPreviewNotReadyReasonText } from '../../core-adapter/artifacts/assistantArtifactPreviewTransport.ts';
import type { ArtifactVersionRef } from '../../window-contract/requests/artifactNative.ts';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useText, useWords } from '../words/useWords.ts';
import { artifactWords } from './artifactWords.ts';

/** Why something can't be shown as it should, and what can be done about that. */
export function ArtifactState({ chat, artifact }: { chat: string; artifact: ArtifactVersionRef }) {
  const t = useWords(artifactWords);
  const say = useText();
  const { artifactId, artifactVersionId } = artifact;
  const version = { artifactId, artifactVersionId };
  const { answer } = useAnswer(() => part(api.conversation.artifactCondition(chat, version), it => it.condition));
  const repairing = useAction(() => part(api.conversation.repairArtifact(chat, version), it => it.condition));
  const condition = repairing.answer ?? answer;
  if (!condition) return null;
  const { isBroken, isRepairing, notReady } = condition;
  if (isRepairing) return <Notice>{t.repairing}</Notice>;
  if (isBroken) {
    const repair = (
      <Button size="small" busy={repairing.isBusy} onClick={() => void repairing.run()}>
        {t.repair}
      </Button>
    );
    return (
      <>
        <Notice kind="warning" action={repair}>
          {t.broken}
        </Notice>
        <Refused refusal={repairing.refusal}>{t.notRepaired}</Refused>
      </>
    );
  }
  if (notReady === null) return null;
  const words = assistantArtifactPreviewNotReadyReasonText(notReady);
  return <Notice>{words ? say(words) : t.converting}</Notice>;
}
