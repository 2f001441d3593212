import { useState } from 'react';
import { Button } from '../../design/Button.tsx';
import { Dialog } from '../../design/Dialog.tsx';
import { Skeleton } from '../../design/Skeleton.tsx';
import { codeOf, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, type Refusal } from '../../state/bridge.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import type { ChatWords } from '../state/lines.ts';
import { useSpeech } from '../state/useSpeech.ts';
import './RunPicture.css';

export interface RunPictureProps {
  runId: string;
  pictureRef: string;
  title: string;
}

const GONE = new Set(['evidence_cleared', 'evidence_expired', 'evidence_not_found']);

const whyNot = ({ code }: Refusal, t: ChatWords) => {
  if (GONE.has(code ?? '')) return t.pictureGone;
  return code === 'device_offline' || code === 'evidence_device_timeout' ? t.pictureAway : t.pictureFailed;
};

/** A screenshot that a run kept: small in its place, whole in a dialog. */
export function RunPicture({ runId, pictureRef, title }: RunPictureProps) {
  const { t } = useSpeech();
  const [isOpen, setOpen] = useState(false);
  const small = useAnswer(() => api.assistantRun.getEvidence(runId, pictureRef, 'thumbnail'), pictureRef);
  return (
    <div className="RunPicture">
      <Loaded of={small}>
        {url => (
          <button
            type="button"
            className="RunPicture-small"
            aria-label={t.enlarge(title)}
            onClick={() => setOpen(true)}
          >
            <img src={url} alt="" />
          </button>
        )}
      </Loaded>
      {isOpen && (
        <Whole
          runId={runId}
          pictureRef={pictureRef}
          title={title}
          onClose={() => setOpen(false)}
          onDeleted={() => {
            setOpen(false);
            small.again();
          }}
        />
      )}
    </div>
  );
}

type Picture = ReturnType<typeof useAnswer<Awaited<ReturnType<typeof api.assistantRun.getEvidence>>>>;

function Loaded({
  of: { answer, refusal, isAsking, again },
  children,
}: {
  of: Picture;
  children(url: string): React.ReactNode;
}) {
  const { t } = useSpeech();
  const common = useWords(commonWords);
  if (refusal) {
    return (
      <p className="RunPicture-refused" title={codeOf(refusal)}>
        {whyNot(refusal, t)}
        {!GONE.has(refusal.code ?? '') && (
          <Button size="small" busy={isAsking} onClick={again}>
            {common.retry}
          </Button>
        )}
      </p>
    );
  }
  return answer ? children(answer.dataUrl) : <Skeleton lines={3} />;
}

function Whole({
  runId,
  pictureRef,
  title,
  onClose,
  onDeleted,
}: RunPictureProps & { onClose(): void; onDeleted(): void }) {
  const { t } = useSpeech();
  const whole = useAnswer(() => api.assistantRun.getEvidence(runId, pictureRef), pictureRef);
  const deleting = useAction(() => api.assistantRun.clearEvidence(runId));
  const deleteAll = async () => {
    const choice = { message: t.deletePicturesAsk, detail: t.deletePicturesAbout, confirmLabel: t.deleteThem };
    if ((await api.dialog.confirmChoice({ ...choice, destructive: true })) && (await deleting.run())) onDeleted();
  };
  return (
    <Dialog
      open
      onClose={onClose}
      title={title}
      width={960}
      actions={
        <Button busy={deleting.isBusy} onClick={deleteAll}>
          {t.deletePictures}
        </Button>
      }
    >
      <Loaded of={whole}>{url => <img className="RunPicture-whole" src={url} alt={title} />}</Loaded>
      <Refused refusal={deleting.refusal}>{t.picturesNotDeleted}</Refused>
    </Dialog>
  );
}
