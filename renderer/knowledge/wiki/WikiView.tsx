/** One page that Core writes, and how it became what it is. Every version stays, so each can come back. */
import { useState } from 'react';
import {
  readWikiDiff,
  readWikiText,
  readWikiVersions,
  type WikiVersion,
} from '../../../core-adapter/knowledge/wiki.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { Button } from '../../design/Button.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { CodeBlock } from '../../markdown/CodeBlock.tsx';
import { Markdown } from '../../markdown/Markdown.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { isSo, part, useAction } from '../../page/answers.ts';
import { openView } from '../../page/openView.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import '../parts/Knowledge.css';
import { foundationResult } from '../parts/results.ts';
import { wikiWords } from './wikiWords.ts';

export function WikiView({ of }: ViewProps) {
  const t = useWords(wikiWords);
  const { pageId, veskId } = isRecord(of) ? of : {};
  const scope = typeof veskId === 'string' ? { veskId } : {};
  const call = (operation: string, more: object = {}) =>
    foundationResult(api.knowledgeFoundation.call(operation, { pageId, ...more }, scope));
  /** An earlier version in place of the newest. */
  const [shown, setShown] = useState<number | null>(null);
  const asked = useAnswer(
    () => part(shown === null ? call('wiki.page') : call('wiki.version', { version: shown }), readWikiText),
    `${pageId} ${shown}`,
  );
  const listed = useAnswer(() => part(call('wiki.versions'), readWikiVersions), pageId);
  const versions = listed.answer?.versions ?? [];
  const newest = Math.max(...versions.map(one => one.version));
  const restoring = useAction(
    (version: number) => call('wiki.restore', { version }),
    // What comes back becomes the newest.
    () => isSo(listed.again, now => now.versions.some(one => one.version > newest)),
  );
  async function restore(version: number) {
    if (!(await restoring.run(version))) return;
    if (shown === null) asked.again();
    else setShown(null);
    listed.again();
  }
  return (
    <div className="VaultView">
      <Answered of={asked} lines={6}>
        {({ text }) => (text.trim() === '' ? <Nothing>{t.empty}</Nothing> : <Markdown text={text} />)}
      </Answered>
      <div>
        <Button size="small" onClick={() => openView('graph', { focus: `knowledge_source:${pageId}`, ...scope })}>
          {t.related}
        </Button>
      </div>
      <Refused refusal={restoring.refusal}>{t.notDone}</Refused>
      {versions.length > 1 && (
        <section>
          <h2>{t.versions}</h2>
          <Rows isWhole>
            {versions.map(one => (
              <VersionRow
                key={one.version}
                version={one}
                isNewest={one.version === newest}
                isShown={one.version === (shown ?? newest)}
                onShow={() => setShown(one.version === newest ? null : one.version)}
                isBusy={restoring.isBusy}
                readDiff={() => part(call('wiki.diff', { from: one.version, to: newest }), readWikiDiff)}
                onRestore={() => void restore(one.version)}
              />
            ))}
          </Rows>
        </section>
      )}
    </div>
  );
}

interface VersionProps {
  version: WikiVersion;
  isNewest: boolean;
  isShown: boolean;
  onShow(): void;
  isBusy: boolean;
  /** What differs between it and the newest. */
  readDiff(): Promise<unknown>;
  onRestore(): void;
}

function VersionRow({ version: { version, at, why }, ...props }: VersionProps) {
  const { isNewest, isShown, onShow, isBusy, readDiff, onRestore } = props;
  const t = useWords(wikiWords);
  const language = useLanguage();
  const [isOpen, setOpen] = useState(false);
  const comparing = useAction(readDiff);
  const diff = (comparing.answer as { diff: string } | null)?.diff;
  const date = new Date(at ?? '');
  const when = Number.isNaN(date.getTime())
    ? null
    : date.toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' });
  return (
    <Row
      title={t.version(version)}
      about={[isNewest && t.current, when, why].filter(Boolean).join(' · ')}
      below={
        <>
          <Refused refusal={comparing.refusal}>{t.notDone}</Refused>
          {isOpen &&
            diff !== undefined &&
            (diff.trim() === '' ? <Nothing>{t.noChanges}</Nothing> : <CodeBlock code={diff} language="diff" />)}
        </>
      }
    >
      {!isShown && (
        <Button size="small" onClick={onShow}>
          {t.look}
        </Button>
      )}
      {!isNewest && (
        <>
          <Button
            size="small"
            busy={comparing.isBusy}
            aria-expanded={isOpen}
            onClick={() => {
              setOpen(!isOpen);
              if (!isOpen) void comparing.run();
            }}
          >
            {t.changes}
          </Button>
          <Button size="small" disabled={isBusy} onClick={onRestore}>
            {t.restore}
          </Button>
        </>
      )}
    </Row>
  );
}
