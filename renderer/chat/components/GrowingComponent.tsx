import { useEffect } from 'react';
import type { UiComponentLiveDraft } from '../../../core-adapter/ui-components/componentDrafts.ts';
import { Skeleton } from '../../design/Skeleton.tsx';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { CheckGroup } from './kinds/Checklist.tsx';
import { RowTable } from './kinds/Table.tsx';
import { Events } from './kinds/Timeline.tsx';
import { prepareCharts } from './parts/chartWorker.ts';
import { componentDirection } from './parts/componentDirection.ts';
import { componentWords } from './parts/componentWords.ts';
import { runLibrary } from './parts/libraries.ts';
import './parts/Component.css';

/** What draws a component takes its time to come, and there is time while it is written. */
const PREPARED = new Map<string, () => Promise<unknown>>([
  ['chart', prepareCharts],
  ['mermaid', () => runLibrary('mermaid')],
  ['map', () => runLibrary('mapLibre')],
]);

/** A component that is still being written, as far as it has come. */
export function GrowingComponent({ draft }: { draft: UiComponentLiveDraft }) {
  const t = useWords(componentWords);
  const { title, downgrading, tier, component } = draft;
  // Whoever draws it then says when something can't be had.
  useEffect(() => void PREPARED.get(component)?.().catch(() => {}), [component]);
  const note = downgrading ? t.simpler : tier === 'sandbox' ? t.growingWidget : t.growing;
  return (
    <figure className="Component" dir={componentDirection(title)} aria-busy="true">
      {title && <figcaption className="Component-title">{title}</figcaption>}
      {!downgrading && <Grown draft={draft} />}
      <p className="Component-note">{note}</p>
    </figure>
  );
}

/** So many of the newest rows are in sight: the table is as high as it will be, and nothing jumps. */
const IN_SIGHT = 12;

function Grown({ draft: { component, columns, rows, items, groups } }: { draft: UiComponentLiveDraft }) {
  const t = useWords(componentWords);
  const language = useLanguage();
  if (component === 'table' && columns) {
    const written = rows.filter(row => row !== null);
    return (
      <>
        <RowTable columns={columns} rows={written.slice(0, IN_SIGHT)} profile={null} />
        {written.length > IN_SIGHT && (
          <p className="Component-note">{t.rows(written.length.toLocaleString(language))}</p>
        )}
      </>
    );
  }
  if (items.length > 0) return <Events items={items} />;
  if (groups.length > 0) {
    return (
      <div className="Component-box Lists">
        {groups.map(group => group && <CheckGroup key={group.index} group={group} />)}
      </div>
    );
  }
  return <Skeleton height={140} />;
}
