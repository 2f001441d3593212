import { type KeyboardEvent, type PointerEvent, useRef } from 'react';

const STEP = 20;

export interface EdgeProps {
  label: string;
  /** Of the region that it resizes. */
  width: number;
  min: number;
  max?: number;
  /** Where in the window that region lies. */
  side: 'left' | 'right';
  /** Null brings the usual width. */
  onWidth(width: number | null): void;
}

/** The line between two regions: drag it, or focus it and use the arrows. A double click brings the usual width. */
export function Edge({ label, width, min, max, side, onWidth }: EdgeProps) {
  const sign = side === 'left' ? 1 : -1;
  const begun = useRef(0);
  const drag = (event: PointerEvent) => {
    if (event.currentTarget.hasPointerCapture(event.pointerId)) onWidth(begun.current + sign * event.clientX);
  };
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === 'ArrowLeft') onWidth(width - sign * STEP);
    if (key === 'ArrowRight') onWidth(width + sign * STEP);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a line that can be moved is no <hr>.
    <div
      className="Frame-edge"
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={width}
      aria-valuemin={min}
      aria-valuemax={max}
      tabIndex={0}
      onPointerDown={event => {
        event.currentTarget.setPointerCapture(event.pointerId);
        begun.current = width - sign * event.clientX;
      }}
      onPointerMove={drag}
      onDoubleClick={() => onWidth(null)}
      onKeyDown={onKeyDown}
    />
  );
}
