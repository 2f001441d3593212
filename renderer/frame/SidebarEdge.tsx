import type { KeyboardEvent, PointerEvent } from 'react';
import { resizeSidebar, SIDEBAR_WIDTH } from '../page/sidebarPlace.ts';
import { frameWords } from '../words/frame.ts';
import { useWords } from '../words/useWords.ts';

const STEP = 20;

/** The line between sidebar and page: drag it, or focus it and use the arrows. A double click brings the usual width. */
export function SidebarEdge({ width }: { width: number }) {
  const t = useWords(frameWords);
  const drag = (event: PointerEvent) => {
    if (event.currentTarget.hasPointerCapture(event.pointerId)) resizeSidebar(event.clientX);
  };
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === 'ArrowLeft') resizeSidebar(width - STEP);
    if (key === 'ArrowRight') resizeSidebar(width + STEP);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a line that can be moved is no <hr>.
    <div
      className="Frame-edge"
      role="separator"
      aria-orientation="vertical"
      aria-label={t.resize}
      aria-valuenow={width}
      aria-valuemin={SIDEBAR_WIDTH.min}
      aria-valuemax={SIDEBAR_WIDTH.max}
      tabIndex={0}
      onPointerDown={event => event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={drag}
      onDoubleClick={() => resizeSidebar(SIDEBAR_WIDTH.usual)}
      onKeyDown={onKeyDown}
    />
  );
}
