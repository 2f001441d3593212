import type { EffortTier } from '../../../core-contracts/account/effortTiers.ts';
import type { ChatWords } from './lines.ts';

export const EFFORT_WORDS = {
  standard: 'effortStandard',
  thinking: 'effortThinking',
  deep: 'effortDeep',
} as const satisfies Record<EffortTier, keyof ChatWords>;
