import type { CSSProperties } from 'react';
import './Skeleton.css';

export interface SkeletonProps {
  /** How many lines, or the height of one block in pixels. */
  lines?: number;
  height?: number;
}

const WIDTHS = ['92%', '78%', '86%', '60%'];

/** The shape of what is coming. It shows after a moment only: most things are there before. */
export function Skeleton({ lines = 1, height }: SkeletonProps) {
  const widths = Array.from({ length: lines }, (_, at) => (height ? '100%' : WIDTHS[at % WIDTHS.length]!));
  return (
    <div className="Skeleton" aria-hidden="true">
      {widths.map((width, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines never change their order.
        <div key={at} className="Skeleton-line" style={{ width, height } as CSSProperties} />
      ))}
    </div>
  );
}
