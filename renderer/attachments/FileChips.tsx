import { useEffect, useState } from 'react';
import { onOneLine } from '../../shared/shownText.ts';
import { IconButton } from '../design/IconButton.tsx';
import { CloseIcon, FileIcon, FolderIcon, ImageIcon, ReloadIcon } from '../design/icons.tsx';
import { Spinner } from '../design/Spinner.tsx';
import type { InField } from '../page/slots.ts';
import { smallPicture } from '../page/smallPicture.ts';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useText, useWords } from '../words/useWords.ts';
import { attachmentWords, sizeText, troubleText } from './attachmentWords.ts';
import { DocumentChips } from './DocumentChips.tsx';
import './FileChips.css';
import { FolderDetails, PlaceDetails } from './FolderDetails.tsx';
import type { ChosenFile } from './state/chosenFiles.ts';
import { chosenFiles } from './state/stores.ts';

/** The files in the message field, each with what becomes of it. */
export function FileChips({ chat, bags }: InField) {
  const t = useWords(attachmentWords);
  const all = useStore(chosenFiles, held => held);
  const files = bags.flatMap(bag => all.get(bag) ?? []);
  const folders = Map.groupBy(files, file => file.folder?.id);
  return (
    <>
      <DocumentChips chat={chat} />
      {files.length > 0 && (
        <ul className="FileChips" aria-label={t.chosen}>
          {Array.from(folders, ([folder, inside]) =>
            folder === undefined ? (
              inside.map(file => <FileChip key={file.id} file={file} />)
            ) : (
              <FolderChip key={folder} files={inside} />
            ),
          )}
        </ul>
      )}
    </>
  );
}

/** Many scroll: the one that has just come is seen. */
const showIt = (chip: HTMLElement | null) => chip?.scrollIntoView({ block: 'nearest' });

/** Stands for all files of a folder that go along, beside the list that goes with them. */
function FolderChip({ files }: { files: readonly ChosenFile[] }) {
  const t = useWords(attachmentWords);
  const say = useText();
  const { id, name, of } = files[0]!.folder!;
  const bad = files.find(({ trouble }) => trouble);
  const isGoing = files.some(({ state }) => state === 'going');
  const canRetry = files.some(({ state }) => state === 'failed');
  const retry = () => {
    for (const file of files) if (file.state === 'failed') chosenFiles.retry(file.id);
  };
  return (
    <li ref={showIt} className="FileChip" data-bad={bad !== undefined || undefined}>
      <span className="FileChip-icon">{isGoing ? <Spinner /> : <FolderIcon />}</span>
      <span className="FileChip-words">
        <b title={name}>{name}</b>
        <small role={bad ? 'alert' : undefined}>
          {bad ? (
            say(troubleText(bad.trouble!))
          ) : (
            <FolderDetails id={id} name={name} words={t.fits(Math.max(0, files.length - 1), of)} />
          )}
        </small>
      </span>
      {canRetry && <IconButton size="small" side="top" icon={ReloadIcon} label={t.retry(name)} onClick={retry} />}
      <IconButton
        size="small"
        side="top"
        icon={CloseIcon}
        label={t.remove(name)}
        onClick={() => chosenFiles.remove(id)}
      />
    </li>
  );
}

function useAbout(file: ChosenFile): string {
  const t = useWords(attachmentWords);
  const say = useText();
  const { state, trouble, size, sentBytes = 0 } = file;
  if (trouble) return say(troubleText(trouble));
  if (file.place) return t.inProject(file.place.entryCount);
  if (state === 'going') return t.sentOf(sizeText(sentBytes), sizeText(size));
  return state === 'stored' && LEGACY_OFFICE.test(file.mimeType) ? t.notRead : sizeText(size);
}
/** Core has to convert these before anything can be read of them. */
const LEGACY_OFFICE = /^application\/(?:msword|vnd\.ms-(?:excel|powerpoint))$/;

function FileChip({ file }: { file: ChosenFile }) {
  const t = useWords(attachmentWords);
  const about = useAbout(file);
  const { id, state, many, trouble, origin } = file;
  const name = many ? t.several(many) : onOneLine(file.name);
  const canRetry = state === 'failed' && trouble?.code !== 'unreadable';
  return (
    <li ref={showIt} className="FileChip" data-bad={trouble !== undefined || undefined}>
      <span className="FileChip-icon">
        <Picture file={file} />
      </span>
      <span className="FileChip-words">
        <b title={name}>{name}</b>
        <small role={trouble ? 'alert' : undefined}>
          {file.place ? <PlaceDetails name={name} words={about} path={file.place.path} /> : about}
          {origin && (
            <span className="FileChip-origin" title={origin.shown}>
              {` · ${origin.shown.replace(/[/\\][^/\\]*$/, '') || '/'}`}
            </span>
          )}
        </small>
      </span>
      {origin && (
        <IconButton
          size="small"
          side="top"
          icon={FolderIcon}
          label={t.show}
          onClick={() => void ask(api.attachment.reveal({ path: origin.path }))}
        />
      )}
      {canRetry && (
        <IconButton
          size="small"
          side="top"
          icon={ReloadIcon}
          label={t.retry(name)}
          onClick={() => chosenFiles.retry(id)}
        />
      )}
      <IconButton
        size="small"
        side="top"
        icon={CloseIcon}
        label={t.remove(name)}
        onClick={() => chosenFiles.remove(id)}
      />
    </li>
  );
}

/** Larger files would take long to draw small. */
const DRAWN_MAX_BYTES = 50 * 1024 * 1024;
/** Sharp on any screen. */
const ICON_SIDE = 66;

function Picture({ file: { id, state, mimeType, size, sentBytes = 0 } }: { file: ChosenFile }) {
  const isPicture = /^image\/(?:png|jpeg|webp|gif)$/.test(mimeType);
  const [url, setUrl] = useState<string | null>(null);
  useEffect(() => {
    const content = isPicture && size <= DRAWN_MAX_BYTES && chosenFiles.contentOf(id);
    if (!content) return;
    let made: string | null = null;
    let isWanted = true;
    void smallPicture(content, ICON_SIDE, () => isWanted).then(small => {
      if (!small || !isWanted) return;
      made = URL.createObjectURL(small);
      setUrl(made);
    });
    return () => {
      isWanted = false;
      if (made) URL.revokeObjectURL(made);
    };
  }, [id, isPicture, size]);
  if (state === 'going') return <Ring part={size > 0 ? sentBytes / size : 0} />;
  if (url && state !== 'unfit') return <img src={url} alt="" onError={() => setUrl(null)} />;
  if (mimeType === 'inode/directory') return <FolderIcon />;
  return isPicture ? <ImageIcon /> : <FileIcon />;
}

const AROUND = 2 * Math.PI * 8;
const Ring = ({ part }: { part: number }) => (
  <svg width="22" height="22" viewBox="0 0 22 22" fill="none" strokeWidth="2.5" aria-hidden="true">
    <circle cx="11" cy="11" r="8" stroke="var(--edge)" />
    <circle
      cx="11"
      cy="11"
      r="8"
      stroke="var(--accent)"
      strokeDasharray={`${AROUND * Math.max(0.03, part)} ${AROUND}`}
      transform="rotate(-90 11 11)"
    />
  </svg>
);
