import type { Language } from '../state/settings.ts';

/** Sentences one after the other: Chinese ones need no space between them. */
export const sentences = (
  parts: readonly (string | null | undefined | false)[],
  { language }: { language: Language },
) => parts.filter(Boolean).join(language === 'zh' ? '' : ' ');
