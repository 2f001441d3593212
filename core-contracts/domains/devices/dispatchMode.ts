import { isFilled, vocabulary, words } from '../../../shared/reading/loose.ts';

const mode = vocabulary({ ask: 'confirm question', act: 'auto quick run execute', observe: 'watch read_only' }); // assumed
export type BrowserDispatchMode = NonNullable<ReturnType<typeof mode>>;

/** How free a browser companion is with its task. A word that is not known never makes it freer. */
export const normalizeBrowserDispatchMode = (value: unknown): BrowserDispatchMode =>
  mode(value) ?? (words(value) === undefined && !isFilled(value) ? 'act' : 'ask');
