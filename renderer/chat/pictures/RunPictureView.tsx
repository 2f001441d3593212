import { decodeBase64 } from '../../../shared/base64.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { dropView } from '../../page/openView.ts';
import { saveFile } from '../../page/saveFile.ts';
import type { ViewProps } from '../../page/slots.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { PictureFrame } from '../../viewers/PictureFrame.tsx';
import { closePicture } from '../../viewers/shownPicture.ts';
import { useSpeech } from '../state/useSpeech.ts';
import {
  clearedRuns,
  deletePictures,
  isKeptHere,
  type KeptPicture,
  pictureOf,
  runPictureOf,
  runPictureView,
} from './runPicture.ts';

const base64Of = ({ dataUrl }: { dataUrl: string }) => dataUrl.slice(dataUrl.indexOf(',') + 1);

/** What another computer of the person keeps is gone only once that computer has said so. */
const LEFT = {
  queued: 'picturesQueued',
  device_offline: 'picturesAway',
  not_allowed: 'picturesKept',
  failed: 'picturesKept',
} as const;
const leftBy = (state: string | null) =>
  state && Object.hasOwn(LEFT, state) ? LEFT[state as keyof typeof LEFT] : null;

/** A screenshot of a run in its whole size, beside the chat. */
export default function RunPictureView({ of }: ViewProps) {
  const picture = runPictureOf(of);
  return picture && <Whole {...picture} />;
}

function Whole(picture: KeptPicture) {
  const { t } = useSpeech();
  const { runId, pictureRef, title, isUnmasked } = picture;
  const deleting = useAction(() => deletePictures(picture));
  const left = leftBy(deleting.answer?.clear.deviceState ?? null);
  const viewId = runPictureView(pictureRef);
  async function source() {
    if (await isKeptHere(picture)) return { kind: 'evidence' as const, localRef: pictureRef };
    const answer = await ask(pictureOf(picture));
    if (isRefusal(answer)) return answer;
    return { kind: 'inline' as const, base64: base64Of(answer), label: title, declared: answer.mimeType };
  }
  const saving = useAction(async () => {
    const answer = await ask(pictureOf(picture));
    if (isRefusal(answer)) return answer;
    const bytes = decodeBase64(base64Of(answer));
    if (bytes) saveFile(`${title}.${answer.mimeType.slice('image/'.length)}`, bytes, answer.mimeType);
    return true;
  });
  const deleteAll = async () => {
    const choice = { message: t.deletePicturesAsk, detail: t.deletePicturesAbout, confirmLabel: t.deleteThem };
    if (!(await api.dialog.confirmChoice({ ...choice, destructive: true }))) return;
    const done = await deleting.run();
    if (!done) return;
    clearedRuns.set(runs => new Map(runs).set(runId, (runs.get(runId) ?? 0) + 1));
    if (leftBy(done.clear.deviceState)) return;
    closePicture(viewId);
    dropView('runPicture', picture);
  };
  return (
    <>
      <Refused refusal={deleting.refusal}>{t.picturesNotDeleted}</Refused>
      {left && <Notice kind="warning">{t[left]}</Notice>}
      <Refused refusal={saving.refusal}>{t.pictureFailed}</Refused>
      {isUnmasked && <Notice kind="warning">{t.unmasked}</Notice>}
      <PictureFrame viewId={viewId} title={title} source={source}>
        <Button size="small" busy={saving.isBusy} onClick={() => void saving.run()}>
          {t.savePicture}
        </Button>
        <Button size="small" busy={deleting.isBusy} onClick={deleteAll}>
          {t.deletePictures}
        </Button>
      </PictureFrame>
    </>
  );
}
