import { Popover } from '@base-ui/react/popover';
import type { ReactNode } from 'react';
import type { ProjectTreeEntry } from '../../window-contract/requests/attachments.ts';
import { Button } from '../design/Button.tsx';
import { PopUp } from '../design/PopUp.tsx';
import { Answered, Nothing } from '../page/Answered.tsx';
import { useAnswer } from '../page/useAnswer.ts';
import { api, ask } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { textIn, useLanguage, useWords } from '../words/useWords.ts';
import { attachmentWords, sizeText, troubleText } from './attachmentWords.ts';
import './FolderDetails.css';
import { folderContents, type LeftOutFile } from './state/folderContents.ts';

const SHOWN = 8;

/** On the chip of a folder: what of it stays behind, and why. */
export function FolderDetails({ id, name, words }: { id: string; name: string; words: string }) {
  const t = useWords(attachmentWords);
  const contents = useStore(folderContents, all => all.get(id));
  if (!contents) return words;
  const { path, left, isCut } = contents;
  return (
    <Details name={name} words={words} path={path} title={left.length > 0 ? t.leftOut : t.allOfIt}>
      <Reasons left={left} />
      {isCut && <p>{t.andMore}</p>}
    </Details>
  );
}

interface DetailsProps {
  name: string;
  /** On the chip, where they open it. */
  words: string;
  path: string;
  title: string;
  children: ReactNode;
}

function Details({ name, words, path, title, children }: DetailsProps) {
  const t = useWords(attachmentWords);
  return (
    <Popover.Root>
      <Popover.Trigger className="FolderDetails-more">{words}</Popover.Trigger>
      <PopUp className="FolderDetails" label={name}>
        <header>
          <h3>{title}</h3>
          <Button size="small" onClick={() => void ask(api.attachment.reveal({ path }))}>
            {t.show}
          </Button>
        </header>
        {children}
      </PopUp>
    </Popover.Root>
  );
}

function Reasons({ left }: { left: readonly LeftOutFile[] }) {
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

/** On the chip of a project's folder: what lies in it. The run reads it there. */
export const PlaceDetails = ({ name, words, path }: Omit<DetailsProps, 'title' | 'children'>) => (
  <Details name={name} words={words} path={path} title={name}>
    <Place path={path} />
  </Details>
);

function Place({ path }: { path: string }) {
  const t = useWords(attachmentWords);
  const tree = useAnswer(() => api.attachment.projectTree(path), path);
  return (
    <Answered of={tree}>
      {({ entries }) => (entries.length > 0 ? <Tree entries={entries} /> : <Nothing>{t.emptyFolder}</Nothing>)}
    </Answered>
  );
}

const Tree = ({ entries }: { entries: readonly ProjectTreeEntry[] }) => (
  <ul className="FolderDetails-tree">
    {entries.map(({ name, relativePath, type, size, children = [] }) => (
      <li key={relativePath}>
        {children.length > 0 ? (
          <details>
            <summary>{name}</summary>
            <Tree entries={children} />
          </details>
        ) : (
          <span className="FolderDetails-entry">
            {name}
            {type === 'file' && size !== undefined && <small>{sizeText(size)}</small>}
          </span>
        )}
      </li>
    ))}
  </ul>
);
