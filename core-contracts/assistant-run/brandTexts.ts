/** The fixed progress texts that name the product, as Core writes them since contract c2.76.2. */
export const BRAND_PROGRESS_TEXTS = [
  'VeskBrell is retrieving public sources for a cited answer.',
  'VeskBrell is generating a structured document outline.',
  'VeskBrell is preparing confirmable steps on your paired desktop.',
  'VeskBrell is still receiving the selected model response.',
  'VeskBrell assembled the model context within its budget.',
  'VeskBrell summarized earlier conversation messages into a durable compaction fact.',
  'VeskBrell recalled memories and retrieved knowledge for this answer.',
  'VeskBrell recorded a long-term memory proposal from this turn.',
] as const;

/** Current and legacy words of fixed texts that follow no rule, such as the Chinese ones. */
export const BRAND_TABLE_TEXT_V1: readonly (readonly [current: string, legacy: string])[] = []; // assumed
