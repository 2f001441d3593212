import type { VESK_ACCENTS, VESK_STYLES } from '../../../core-contracts/knowledge/agentLooks.ts';
import './AgentFace.css';

export type Accent = (typeof VESK_ACCENTS)[number];
export type Style = (typeof VESK_STYLES)[number];

const BODIES: Readonly<Record<Style, string>> = {
  brelling: 'M4 20V11a8 8 0 0 1 16 0v9l-2.7-2-2.6 2-2.7-2-2.7 2-2.6-2z',
  spark: 'M12 2l2.6 6.6L21.5 12l-6.9 3.4L12 22l-2.6-6.6L2.5 12l6.9-3.4z',
  blob: 'M12 3c5 0 9 3.4 9 8.700s-3.5 9-8.8 9S3 17.5 3 12 7 3 12 3z',
};

/** The character of an agent; without an accent in the colour of the brand. */
export const AgentFace = ({ style = 'brelling', accent }: { style?: Style | undefined; accent: Accent | null }) => (
  <svg className="AgentFace" data-accent={accent ?? undefined} viewBox="0 0 24 24" aria-hidden="true">
    <path d={BODIES[style]} />
    <circle cx="9.5" cy="11.5" r="1.2" />
    <circle cx="14.5" cy="11.5" r="1.2" />
  </svg>
);
