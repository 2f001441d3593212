import { useEffect, useState } from 'react';
import { readNeighborhood } from '../../core-adapter/knowledge/wiki.ts';
import { from, ifReads, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import { openView } from '../page/openView.ts';
import type { ViewProps } from '../page/slots.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { settings } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import './parts/Knowledge.css';
import { sourceWords } from './sourceWords.ts';

const readRef = record({ chunkId: ifReads(text(200)), filePath: ifReads(text(1_024)), veskId: ifReads(text(64)) });

const readWindow = record({
  text: from(['text', 'content'], text(undefined, 0)),
  /** The last piece that it holds, when more follows. */
  moreAfter: ifReads(text(200)),
}); // assumed

/** The text of a source or a note as Core reads it, a window at a time. */
export function SourceView({ of }: ViewProps) {
  const t = useWords(sourceWords);
  const { language } = settings.get();
  const { chunkId, filePath, veskId } = readRef(of) ?? {};
  const scope = veskId === undefined ? {} : { veskId };
  const [shown, setShown] = useState<{ text: string; moreAfter?: string } | null>(null);
  const reading = useAction((query: Record<string, unknown>) =>
    part(api.knowledgeBase.read({ ...query, language }, scope), readWindow),
  );
  async function read(query: Record<string, unknown>, before = '') {
    const next = await reading.run(query);
    if (next) setShown({ ...next, text: before + next.text });
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is read once for each source.
  useEffect(() => {
    setShown(null);
    void read(chunkId === undefined ? { filePath } : { chunkId });
  }, [chunkId, filePath, veskId]);
  return (
    <div className="VaultView">
      {shown ? <p className="Knowledge-source">{shown.text}</p> : !reading.refusal && <Skeleton lines={6} />}
      <Refused refusal={reading.refusal}>{t.notRead}</Refused>
      {shown?.moreAfter && (
        <Button busy={reading.isBusy} onClick={() => void read({ afterChunkId: shown.moreAfter }, shown.text)}>
          {t.more}
        </Button>
      )}
      {filePath !== undefined && <Linked filePath={filePath} scope={scope} />}
    </div>
  );
}

/** The notes and tags that a note names, or that name it. */
function Linked({ filePath, scope }: { filePath: string; scope: { veskId?: string } }) {
  const t = useWords(sourceWords);
  const { answer } = useAnswer(
    () => part(api.knowledgeBase.graph({ focus: `note:${filePath}`, depth: 1 }, scope), readNeighborhood),
    filePath,
  );
  if (!answer || answer.others.length === 0) return null;
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.linked}</h2>
      </div>
      <Rows isWhole>
        {answer.others.map(({ id, kind, title, ref }) => (
          <Row key={id} title={title}>
            {kind === 'note' && ref !== undefined && (
              <Button size="small" onClick={() => openView('source', { title, filePath: ref, ...scope })}>
                {t.look}
              </Button>
            )}
          </Row>
        ))}
      </Rows>
    </section>
  );
}
