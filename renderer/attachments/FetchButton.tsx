import { Button } from '../design/Button.tsx';
import { chatOf, openHome } from '../page/openView.ts';
import { useStore } from '../state/createStore.ts';
import { useText, useWords } from '../words/useWords.ts';
import { attachmentWords, downloadTrouble } from './attachmentWords.ts';
import { download, downloads, reveal } from './state/downloads.ts';

export const chatNow = () => chatOf(openHome()) ?? 'none';

/** Fetches a file into the folder for downloads, and leads to it once it is there. */
export function FetchButton({ file }: { file: { name: string; attachmentId: string } }) {
  const t = useWords(attachmentWords);
  const say = useText();
  const held = useStore(downloads, all => all.get(file.attachmentId));
  if (held?.path) {
    return (
      <Button size="small" onClick={() => void reveal(file.attachmentId)}>
        {t.show}
      </Button>
    );
  }
  const isGoing = held !== undefined && !held.refusal;
  return (
    <>
      {held?.refusal && (
        <small className="PictureFrame-facts" role="alert">
          {say(downloadTrouble(held.refusal.code))}
        </small>
      )}
      <Button size="small" busy={isGoing} onClick={() => void download(file, chatNow())}>
        {t.downloadIt}
      </Button>
    </>
  );
}
