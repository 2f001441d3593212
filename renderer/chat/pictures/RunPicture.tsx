import { Button } from '../../design/Button.tsx';
import { Skeleton } from '../../design/Skeleton.tsx';
import { codeOf } from '../../page/Answered.tsx';
import { openView } from '../../page/openView.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import type { Refusal } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import type { ChatWords } from '../state/lines.ts';
import { useSpeech } from '../state/useSpeech.ts';
import './RunPicture.css';
import { clearedRuns, type KeptPicture, pictureOf } from './runPicture.ts';

const GONE = new Set(['evidence_cleared', 'evidence_expired', 'evidence_not_found']);

const whyNot = ({ code }: Refusal, t: ChatWords) => {
  if (GONE.has(code ?? '')) return t.pictureGone;
  return code === 'device_offline' || code === 'evidence_device_timeout' ? t.pictureAway : t.pictureFailed;
};

/** A screenshot that a run kept: small in its place, whole beside the chat. */
export function RunPicture(picture: KeptPicture) {
  const { runId, pictureRef, title, isUnmasked } = picture;
  const { t } = useSpeech();
  const common = useWords(commonWords);
  const cleared = useStore(clearedRuns, runs => runs.get(runId));
  const { answer, refusal, isAsking, again } = useAnswer(
    () => pictureOf(picture, 'thumbnail'),
    `${pictureRef} ${cleared}`,
  );
  if (refusal) {
    return (
      <div className="RunPicture">
        <p className="RunPicture-refused" title={codeOf(refusal)}>
          {whyNot(refusal, t)}
          {!GONE.has(refusal.code ?? '') && (
            <Button size="small" busy={isAsking} onClick={again}>
              {common.retry}
            </Button>
          )}
        </p>
      </div>
    );
  }
  return (
    <div className="RunPicture">
      {answer ? (
        <button
          type="button"
          className="RunPicture-small"
          aria-label={t.enlarge(title)}
          onClick={() => openView('runPicture', picture)}
        >
          <img src={answer.dataUrl} alt="" />
        </button>
      ) : (
        <Skeleton lines={3} />
      )}
      {isUnmasked && <p className="RunPicture-note">{t.unmasked}</p>}
    </div>
  );
}
