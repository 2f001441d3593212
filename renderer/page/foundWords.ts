/** Where the words of a search stand in a text: told apart neither by capitals, accents, blanks nor by the form of an apostrophe. */
import { createStore } from '../state/createStore.ts';

export interface FoundMessage {
  chat: string;
  message: string;
  words: string;
}

/** The message that was last opened from the search: its words are marked. */
export const foundMessage = createStore<{ of: FoundMessage | null }>({ of: null });

/** From and up to: places in the text as it is. */
export type WordsPlace = readonly [from: number, to: number];

const MARKS = /\p{M}/gu;
const APOSTROPHES = /[‘’ʼ]/;

/** The letters that are compared, and where each of them stands. */
function compared(text: string): { letters: string; places: readonly number[] } {
  const letters: string[] = [];
  const places: number[] = [];
  let place = 0;
  for (const sign of text) {
    let plain = sign <= '~' ? sign.toLowerCase() : sign.normalize('NFKD').replace(MARKS, '').toLowerCase();
    if (APOSTROPHES.test(plain)) plain = "'";
    const isBlank = plain !== '' && plain.trim() === '';
    if (isBlank) plain = letters.at(-1) === ' ' ? '' : ' ';
    for (const letter of plain.split('')) {
      letters.push(letter);
      places.push(place);
    }
    place += sign.length;
  }
  places.push(place);
  return { letters: letters.join(''), places };
}

const MOST = 500;

/** All of the words together, else the longest one that is there. */
export function wordsPlaces(text: string, words: string): WordsPlace[] {
  const wanted = compared(words).letters.trim();
  if (wanted === '') return [];
  const { letters, places } = compared(text);
  const byLength = wanted.split(' ').toSorted((a, b) => b.length - a.length);
  const there = [wanted, ...byLength].find(one => letters.includes(one));
  if (!there) return [];
  const found: WordsPlace[] = [];
  for (
    let at = letters.indexOf(there);
    at >= 0 && found.length < MOST;
    at = letters.indexOf(there, at + there.length)
  ) {
    found.push([places[at]!, places[at + there.length]!]);
  }
  return found;
}
