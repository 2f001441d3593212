import { Popover } from '@base-ui/react/popover';
import { Button } from '../design/Button.tsx';
import { covering } from '../design/covers.ts';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { textIn, useLanguage, useWords } from '../words/useWords.ts';
import { attachmentWords, troubleText } from './attachmentWords.ts';
import './FolderDetails.css';
import { folderContents, type LeftOut } from './state/folderContents.ts';

const SHOWN = 8;

/** On the chip of a folder: what of it stays behind, and why. */
export function FolderDetails({ id, name, words }: { id: string; name: string; words: string }) {
  const t = useWords(attachmentWords);
  const contents = useStore(folderContents, all => all.get(id));
  if (!contents) return words;
  const { path, left, isCut } = contents;
  return (
    <Popover.Root>
      <Popover.Trigger className="FolderDetails-more">{words}</Popover.Trigger>
      <Popover.Portal>
        <Popover.Positioner className="FolderDetails-place" side="top" align="start" sideOffset={6}>
          <Popover.Popup ref={covering} className="FolderDetails" aria-label={name}>
            <header>
              <h3>{left.length > 0 ? t.leftOut : t.allOfIt}</h3>
              <Button size="small" onClick={() => void ask(api.attachment.reveal({ path }))}>
                {t.show}
              </Button>
            </header>
            <Reasons left={left} />
            {isCut && <p>{t.andMore}</p>}
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
}

function Reasons({ left }: { left: readonly LeftOut[] }) {
  const t = useWords(attachmentWords);
  const language = useLanguage();
  const reasons = Map.groupBy(left, ({ trouble }) => textIn(troubleText(trouble), language));
  return (
    <dl>
      {Array.from(reasons, ([reason, files]) => (
        <div key={reason}>
          <dt>{reason}</dt>
          <dd>
            {files.slice(0, SHOWN).map(({ path }) => (
              <span key={path}>{path}</span>
            ))}
            {files.length > SHOWN && t.moreFiles(files.length - SHOWN)}
          </dd>
        </div>
      ))}
    </dl>
  );
}
