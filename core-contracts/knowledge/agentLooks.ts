/** How an agent is drawn. */
export const VESK_STYLES = ['brelling', 'spark', 'blob'] as const;
/** The default agent has none and keeps the colour of the brand. */
export const VESK_ACCENTS = ['vermilion', 'amber', 'teal', 'blue', 'violet', 'rose'] as const;
