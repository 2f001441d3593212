import { useDeferredValue, useLayoutEffect, useState } from 'react';
import { onOneLine } from '../../../shared/shownText.ts';
import { Button } from '../../design/Button.tsx';
import { IconButton } from '../../design/IconButton.tsx';
import { ChevronRightIcon, CloseIcon, ExternalIcon, FileIcon, FolderIcon, SearchIcon } from '../../design/icons.tsx';
import { CodeBlock } from '../../markdown/CodeBlock.tsx';
import { Markdown } from '../../markdown/Markdown.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { fileSize } from '../../words/figures.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import type { ProjectSource } from '../source/source.ts';
import { useFollowedAnswer } from '../source/useFollowed.ts';
import { WithSource } from '../source/WithSource.tsx';
import { AWAY, canBeEdited, draftOf, EditText, useDraft } from './EditText.tsx';
import './FilesView.css';
import { FileTools } from './FileTools.tsx';
import { filesWords } from './filesWords.ts';
import { showInViewer } from './inViewer.ts';
import { shownFileOf } from './shownFile.ts';
import { isViewed, ViewedFile } from './ViewedFile.tsx';

/** What lies in a project, folder by folder, and what stands in each file. */
export const FilesView = ({ of }: ViewProps) => (
  <WithSource of={of} readsFar>
    {source => <Browse key={source.id} of={of} source={source} />}
  </WithSource>
);

/** The place that is shown. */
interface At {
  path: string;
  isFile: boolean;
  line?: number | null;
}

function Browse({ of, source }: { of: unknown; source: ProjectSource }) {
  const t = useWords(filesWords);
  const first = shownFileOf(of);
  const [at, setAt] = useState<At>(first ? { ...first, isFile: true } : { path: '', isFile: false });
  const [query, setQuery] = useState('');
  const wanted = useDeferredValue(query.trim());
  const revealing = useAction((how: 'reveal' | 'open') => source[how]!(at.path));
  const openFile = (path: string, line: number) => setAt({ path, isFile: true, line });
  const above = at.path.split('/').slice(0, -1).join('/');
  // Who looks at another one by then stays there.
  const onDeleted = () => setAt(now => (now === at ? { path: above, isFile: false } : now));
  const isInViewer = at.isFile && isViewed(at.path);
  useLayoutEffect(() => {
    if (!isInViewer) showInViewer(of, null);
  }, [of, isInViewer]);
  return (
    <div className="FilesView">
      <header className="FilesView-head">
        <Way
          name={source.name}
          path={at.path}
          onOpen={path => {
            setAt({ path, isFile: false });
            setQuery('');
          }}
        />
        {at.isFile && source.open && (
          <Button size="small" kind="quiet" onClick={() => void revealing.run('open')}>
            {t.open}
          </Button>
        )}
        {source.reveal && (
          <IconButton size="small" icon={ExternalIcon} label={t.reveal} onClick={() => void revealing.run('reveal')} />
        )}
      </header>
      <Refused refusal={revealing.refusal}>{t.notRevealed}</Refused>
      {!at.isFile && (
        <div className="FilesView-search">
          <SearchIcon size={14} />
          <input
            type="search"
            aria-label={t.search}
            placeholder={t.search}
            value={query}
            onChange={event => setQuery(event.target.value)}
            onKeyDown={event => event.key === 'Escape' && !event.nativeEvent.isComposing && setQuery('')}
          />
          {query && <IconButton icon={CloseIcon} size="small" label={t.clear} onClick={() => setQuery('')} />}
        </div>
      )}
      {isInViewer ? (
        <ViewedFile key={at.path} of={of} source={source} path={at.path} onDeleted={onDeleted} />
      ) : at.isFile ? (
        <File key={at.path} source={source} path={at.path} line={at.line ?? null} onDeleted={onDeleted} />
      ) : wanted ? (
        <Found source={source} query={wanted} onOpen={openFile} />
      ) : (
        <Folder key={at.path} source={source} path={at.path} onOpen={setAt} />
      )}
    </div>
  );
}

/** From the project down to what is open. */
function Way({ name, path, onOpen }: { name: string; path: string; onOpen(path: string): void }) {
  const t = useWords(filesWords);
  const parts = path === '' ? [] : path.split('/');
  return (
    <nav className="FilesView-way" aria-label={t.place}>
      {[name, ...parts].map((part, at) => {
        const to = parts.slice(0, at).join('/');
        return at === parts.length ? (
          <b key={to} title={path}>
            {part}
          </b>
        ) : (
          <span key={to}>
            <Button size="small" kind="quiet" onClick={() => onOpen(to)}>
              {part}
            </Button>
            <ChevronRightIcon size={12} />
          </span>
        );
      })}
    </nav>
  );
}

function Folder({ source, path, onOpen }: { source: ProjectSource; path: string; onOpen(at: At): void }) {
  const t = useWords(filesWords);
  const language = useLanguage();
  const listing = useFollowedAnswer(source, () => source.list(path), path);
  if (listing.refusal?.code === AWAY) return <Nothing>{t.away}</Nothing>;
  return (
    <Answered of={listing} lines={6}>
      {({ entries, truncated }) => (
        <>
          {entries.length === 0 && <Nothing>{t.empty}</Nothing>}
          <ul className="FilesView-list">
            {entries.map(entry => {
              const isFolder = entry.type === 'directory';
              return (
                <li key={entry.path} data-ignored={entry.ignored || undefined}>
                  <button
                    type="button"
                    disabled={!isFolder && entry.type !== 'file'}
                    onClick={() => onOpen({ path: entry.path, isFile: !isFolder })}
                  >
                    {isFolder ? <FolderIcon /> : <FileIcon />}
                    <span>{onOneLine(entry.name)}</span>
                    {!isFolder && entry.size !== null && <small>{fileSize(entry.size, language)}</small>}
                  </button>
                </li>
              );
            })}
          </ul>
          {truncated && <Nothing>{t.more}</Nothing>}
        </>
      )}
    </Answered>
  );
}

interface FoundProps {
  source: ProjectSource;
  query: string;
  onOpen(path: string, line: number): void;
}

function Found({ source, query, onOpen }: FoundProps) {
  const t = useWords(filesWords);
  const found = useAnswer(() => source.search(query), query);
  return (
    <Answered of={found}>
      {({ matches, truncated }) => (
        <>
          {matches.length === 0 && <Nothing>{t.nothingFound}</Nothing>}
          <ul className="FilesView-list">
            {matches.map(({ path, line, preview }) => (
              <li key={`${path}:${line}`}>
                <button type="button" onClick={() => onOpen(path, line)}>
                  <FileIcon />
                  <span>
                    {onOneLine(path)}
                    <code>{preview}</code>
                  </span>
                  <small>{t.line(line)}</small>
                </button>
              </li>
            ))}
          </ul>
          {truncated && <Nothing>{t.more}</Nothing>}
        </>
      )}
    </Answered>
  );
}

/** The facts with which some begin are no part of the text. */
const FACTS = /^---\r?\n([\s\S]*?)\r?\n---(?:\r?\n|$)/;

const asRead = (text: string) => text.replace(FACTS, '~~~~yaml\n$1\n~~~~\n\n');

const endingOf = (path: string) => /\.([^./]+)$/.exec(path)?.[1]?.toLowerCase() ?? '';

interface FileProps {
  source: ProjectSource;
  path: string;
  line: number | null;
  onDeleted(): void;
}

function File({ source, path, line, onDeleted }: FileProps) {
  const t = useWords(filesWords);
  const file = useFollowedAnswer(source, () => source.read(path, 'utf8'), path);
  const problems: Partial<Record<string, string>> = {
    file_binary: t.binary,
    file_not_found: t.gone,
    file_in_folder: t.inFolder,
    [AWAY]: t.away,
  };
  const [draft, setDraft] = useDraft(source, path);
  const [isBegun, setBegun] = useState(false);
  // What was written stays, whatever has become of the file.
  const isWritten = draft !== null && (isBegun || draft.written !== draft.before);
  if (isWritten && (source.planEdit || source.write))
    return (
      <EditText
        source={source}
        path={path}
        draft={draft}
        isBegun={isBegun}
        line={line}
        onDraft={next => {
          // It stays once it is saved, also where the text was written another time.
          setBegun(true);
          setDraft(next);
        }}
      />
    );
  const problem = problems[file.refusal?.code ?? ''];
  if (problem) return <Nothing>{problem}</Nothing>;
  return (
    <Answered of={file} lines={6}>
      {read => (
        <>
          {read.truncated && <Nothing>{t.moreText}</Nothing>}
          <FileTools source={source} file={read} onDeleted={onDeleted}>
            {canBeEdited(source, read) && (
              <Button
                size="small"
                onClick={() => {
                  setBegun(true);
                  setDraft(draftOf(read));
                }}
              >
                {t.edit}
              </Button>
            )}
          </FileTools>
          {line === null && /^(?:md|markdown)$/.test(endingOf(path)) ? (
            <Markdown text={asRead(read.content)} isGrowing={read.truncated} />
          ) : (
            <CodeBlock code={read.content.replace(/\n$/, '')} language={endingOf(path)} line={line} />
          )}
        </>
      )}
    </Answered>
  );
}
