/** How much a model may think before it answers. */
export const VESKBRELL_EFFORT_TIERS = ['standard', 'thinking', 'deep'] as const;
export type EffortTier = (typeof VESKBRELL_EFFORT_TIERS)[number];
