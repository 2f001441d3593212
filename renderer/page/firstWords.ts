/** What the person began a chat with: it is called so until it has a title. */
import { cut } from '../../shared/reading/values.ts';
import { createStore } from '../state/createStore.ts';

const CHARS = 40;

export const firstWords = createStore<ReadonlyMap<string, string>>(new Map());

/** One line, without markup. */
export function asName(text: string): string {
  const line = text
    .split('\n')
    .map(one => one.replace(/^[\s>#*+-]+|[`*~]+/g, '').trim())
    .find(Boolean);
  return !line || line.length <= CHARS ? (line ?? '') : `${cut(line, CHARS).trimEnd()}…`;
}

export function noteFirstWords(chat: string, text: string): void {
  const name = asName(text);
  if (name !== '' && !firstWords.get().has(chat)) firstWords.set(held => new Map(held).set(chat, name));
}
