import { useStore } from '../state/createStore.ts';
import type { Language } from '../state/settings.ts';
import { settings } from '../state/stores.ts';

/** A text in both languages. One with a figure or a name in it is a function: `(name: string) => …`. */
type Said = string | ((...about: never[]) => string);
export type Words = Readonly<Record<string, { readonly zh: Said; readonly en: Said }>>;

export type Spoken<W extends Words> = { readonly [K in keyof W]: W[K]['en'] extends string ? string : W[K]['en'] };

const spoken = new WeakMap<Words, Partial<Record<Language, unknown>>>();

export function wordsIn<const W extends Words>(words: W, language: Language): Spoken<W> {
  let known = spoken.get(words);
  if (!known) spoken.set(words, (known = {}));
  known[language] ??= Object.fromEntries(Object.entries(words).map(([key, said]) => [key, said[language]]));
  return known[language] as Spoken<W>;
}

export const useLanguage = (): Language => useStore(settings, held => held.language);

/** `const t = useWords(frameWords)`, then `t.newChat` or `t.notDeleted(title)`. */
export const useWords = <const W extends Words>(words: W): Spoken<W> => wordsIn(words, useLanguage());

/** A text that is shown elsewhere than where it was made, so that it follows the language: `frameWords.newChat` is one. */
export type Text = string | { readonly zh: string; readonly en: string };

export const textIn = (text: Text, language: Language): string => (typeof text === 'string' ? text : text[language]);

/** `const say = useText()`, then `say(place.words)`. */
export function useText(): (text: Text) => string {
  const language = useLanguage();
  return text => textIn(text, language);
}
