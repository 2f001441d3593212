import { useEffect, useState } from 'react';
import { from, ifReads, isRecord, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import type { ViewProps } from '../page/slots.ts';
import { api } from '../state/bridge.ts';
import { useWords } from '../words/useWords.ts';
import './KnowledgePage.css';
import { sourceWords } from './sourceWords.ts';

const readWindow = record({
  text: from(['text', 'content'], text(undefined, 0)),
  /** The last piece that it holds, when more follows. */
  moreAfter: ifReads(text(200)),
}); // assumed

/** The text of a source as Core reads it, a window at a time. */
export function SourceView({ of }: ViewProps) {
  const t = useWords(sourceWords);
  const chunkId = isRecord(of) ? String(of['chunkId']) : '';
  const [shown, setShown] = useState<{ text: string; moreAfter?: string } | null>(null);
  const reading = useAction((query: Record<string, unknown>) => part(api.knowledgeBase.read(query), readWindow));
  async function read(query: Record<string, unknown>, before = '') {
    const next = await reading.run(query);
    if (next) setShown({ ...next, text: before + next.text });
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is read once for each source.
  useEffect(() => {
    setShown(null);
    void read({ chunkId });
  }, [chunkId]);
  return (
    <div className="VaultView">
      {shown ? <p className="Knowledge-source">{shown.text}</p> : !reading.refusal && <Skeleton lines={6} />}
      <Refused refusal={reading.refusal}>{t.notRead}</Refused>
      {shown?.moreAfter && (
        <Button busy={reading.isBusy} onClick={() => void read({ afterChunkId: shown.moreAfter }, shown.text)}>
          {t.more}
        </Button>
      )}
    </div>
  );
}
