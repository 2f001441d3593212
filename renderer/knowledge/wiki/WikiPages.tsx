/** The pages that Core writes from what it knows of the person. */
import { useEffect, useRef } from 'react';
import {
  readKnowledgeCounts,
  readWikiHealth,
  readWikiPages,
  type WikiPage,
} from '../../../core-adapter/knowledge/wiki.ts';
import { Button } from '../../design/Button.tsx';
import { FileIcon, InfoIcon } from '../../design/icons.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { openView } from '../../page/openView.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { foundationResult } from '../parts/results.ts';
import { wikiWords } from './wikiWords.ts';

export interface WikiPagesProps {
  /** Of a named agent, which has pages of its own. */
  veskId?: string;
  /** Another value each time that something was read or remembered, which they count. */
  news?: unknown;
}

export function WikiPages({ veskId, news }: WikiPagesProps) {
  const t = useWords(wikiWords);
  const scope = veskId === undefined ? {} : { veskId };
  const read = (operation: string) => foundationResult(api.knowledgeFoundation.call(operation, {}, scope));
  const asked = useAnswer(() => part(read('wiki.list'), readWikiPages), veskId);
  const counting = useAnswer(() => part(read('overview'), readKnowledgeCounts), veskId);
  const { answer: health } = useAnswer(() => part(read('wiki.health'), readWikiHealth), veskId);
  const { again } = counting;
  const counted = useRef(news);
  useEffect(() => {
    if (counted.current !== news) void again();
    counted.current = news;
  }, [news, again]);
  // Missing where this Core has none. While Core is away, the lists above say so.
  if (!asked.answer && asked.refusal?.code !== 'answer_unreadable') return null;
  const { memories, notes, pages: written } = counting.answer ?? {};
  // What nobody has counted is not none.
  const counts = [
    memories !== undefined && t.memories(memories),
    notes !== undefined && t.notes(notes),
    written !== undefined && t.written(written),
  ].filter(Boolean);
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.pages}</h2>
      </div>
      {Boolean(memories || notes || written) && <small className="Knowledge-quiet">{counts.join(' · ')}</small>}
      <Answered of={asked} lines={2}>
        {({ pages }) =>
          pages.length === 0 ? (
            <Nothing>{t.about}</Nothing>
          ) : (
            <Rows isWhole>
              {pages.map(page => (
                <PageRow key={page.id} page={page} veskId={veskId} />
              ))}
            </Rows>
          )
        }
      </Answered>
      {health && health.issues.length > 0 && (
        <details className="Knowledge-more">
          <summary>
            {t.toMend} ({health.issues.length})
          </summary>
          <Rows isWhole>
            {health.issues.map(({ words, pageId }, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: they have no names, and only come anew all together.
              <Row key={at} icon={InfoIcon} title={words}>
                {pageId && (
                  <Button size="small" onClick={() => openView('wiki', { pageId, ...scope })}>
                    {t.look}
                  </Button>
                )}
              </Row>
            ))}
          </Rows>
        </details>
      )}
    </section>
  );
}

function PageRow({ page: { id: pageId, title, summary }, veskId }: { page: WikiPage; veskId: string | undefined }) {
  const t = useWords(wikiWords);
  return (
    <Row icon={FileIcon} title={title} about={summary}>
      <Button size="small" onClick={() => openView('wiki', { pageId, title, ...(veskId && { veskId }) })}>
        {t.look}
      </Button>
    </Row>
  );
}
