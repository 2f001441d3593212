import type { Language } from '../state/settings.ts';

/** A text that is put together, in both languages. */
export const both = (write: (language: Language) => string) => ({ zh: write('zh'), en: write('en') });

/** Several in a row, as "Files, pictures". */
export const listed = (parts: readonly string[], language: Language): string =>
  parts.join(language === 'zh' ? '、' : ', ');

/** What something is, and then its own words, as "Effort: high". */
export const labelled = (label: string, words: string, language: Language): string =>
  label + (language === 'zh' ? '：' : ': ') + words;
