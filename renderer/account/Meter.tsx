import type { ReactNode } from 'react';
import './Meter.css';

export interface MeterProps {
  label: string;
  /** In words, as `320 of 1,000`. */
  value: string;
  /** Of the whole, from 0 to 1; without it there is no bar, since nothing limits it. */
  share?: number | null;
  about?: ReactNode;
}

const NEARLY_USED = 0.9;

/** How much of something is used. */
export function Meter({ label, value, share = null, about }: MeterProps) {
  return (
    <div className="Meter">
      <div className="Meter-line">
        <span>{label}</span>
        <span className="Meter-value">{value}</span>
      </div>
      {share !== null && (
        <meter
          className="Meter-bar"
          value={share}
          high={NEARLY_USED}
          optimum={0}
          aria-label={label}
          aria-valuetext={value}
        />
      )}
      {about && <p className="Meter-about">{about}</p>}
    </div>
  );
}

export const shareOf = (used: number, limit: number): number => (limit > 0 ? Math.min(1, used / limit) : 1);
