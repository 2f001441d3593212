/**
 * Which way a text runs. The share of its letters decides, whatever comes first: sentences in Arabic, Hebrew and Persian
 * often begin with a name or a command.
 */
import type { Token, Tokens } from './lexer.ts';

/**
 * Null goes along with what is around it, as names do. `own` stands where that stands, but its signs follow its letters:
 * in a Persian list, `C++` has its plus signs at the right.
 */
export type Direction = 'rtl' | 'ltr' | 'own' | null;

export interface Letters {
  /** Of Arabic, Hebrew and others that run from right to left. */
  leftward: number;
  all: number;
  /** Three words in a row, small ones where there are capitals: names alone make no sentence. */
  hasSentence: boolean;
  hasLeftwardSentence: boolean;
  hasSignAtEdge: boolean;
}

const LEFTWARD = '\\u0590-\\u08ff\\u200c\\ufb1d-\\ufdff\\ufe70-\\ufefc';
const IDEOGRAPHS = '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}]';
const IN_WORD = "[\\p{L}\\p{M}'’]";
const SMALL = `(?![${LEFTWARD}])[\\p{Ll}\\p{Lo}]`;

const ANY_LEFTWARD = new RegExp(`[${LEFTWARD}]`);
const LEFTWARD_SENTENCE = new RegExp(
  `(?<![${LEFTWARD}])(?:[${LEFTWARD}]+[^\\p{L}${LEFTWARD}]+){2}(?=[${LEFTWARD}])\\p{L}`,
  'u',
);
const SENTENCE = new RegExp(`(?<!${IN_WORD})(?:${SMALL}${IN_WORD}*,? ){2}${SMALL}|${IDEOGRAPHS}{5}`, 'u');
/** It runs from left to right within any text, as code does. */
const ADDRESS = /(?<![!-~])[!-~]*(?:[@/\\]|\w\.\w)[!-~]*/g;
const SIGN_AT_EDGE = /^[^\p{L}\p{N}\s]|[^\p{L}\p{N}\s]$/u;
const NO_LETTERS = /\P{L}+/gu;
const NOT_LEFTWARD = new RegExp(`[^${LEFTWARD}]+`, 'g');
const NO_IDEOGRAPHS = new RegExp(`[^${IDEOGRAPHS.slice(1)}+`, 'gu');
/** One of them says as much as three letters. */
const IDEOGRAPH_COUNTS = 3;

export function lettersOf(words: string): Letters {
  const hasLeftward = ANY_LEFTWARD.test(words);
  const text = hasLeftward ? words.replace(ADDRESS, ' ') : words;
  const letters = text.replace(NO_LETTERS, '');
  return {
    leftward: hasLeftward ? letters.replace(NOT_LEFTWARD, '').length : 0,
    all: letters.length + (IDEOGRAPH_COUNTS - 1) * letters.replace(NO_IDEOGRAPHS, '').length,
    hasSentence: SENTENCE.test(text),
    hasLeftwardSentence: hasLeftward && LEFTWARD_SENTENCE.test(text),
    hasSignAtEdge: SIGN_AT_EDGE.test(words.trim()),
  };
}

type Share = Pick<Letters, 'leftward' | 'all' | 'hasSentence'>;

/** A text as a whole: there is nothing around it that it could follow. */
export const runsLeftward = ({ leftward, all, hasSentence }: Share): boolean =>
  leftward * 2 > all || (leftward > 0 && leftward * 3 >= all && !hasSentence);

/** One block of a text, with all that is in it. */
export function directionOf(letters: Letters): Direction {
  const { leftward, all, hasSentence, hasLeftwardSentence, hasSignAtEdge } = letters;
  if (leftward * 2 > all || (runsLeftward(letters) && hasLeftwardSentence)) return 'rtl';
  if (hasSentence) return 'ltr';
  return leftward === 0 && all > 0 && hasSignAtEdge ? 'own' : null;
}

type Block = Token | Tokens.ListItem | Tokens.TableCell;

/** Code says nothing about the language around it. */
function wordsIn(block: Block): string {
  const { type, tokens, items, header, rows, text } = block as Tokens.Generic;
  if (type === 'code' || type === 'codespan' || type === 'formula' || type === 'html') return '';
  const inner: readonly Block[] | undefined = items ?? (rows ? [header, ...rows].flat() : tokens);
  if (!inner) return text ?? '';
  return inner.map(wordsIn).join(items || rows || type === 'blockquote' ? '\n' : '');
}

/** A growing text is read only where it grows: all other blocks stay the same objects. */
const known = new WeakMap<Block, Letters>();
function lettersIn(block: Block): Letters {
  const held = known.get(block) ?? lettersOf(wordsIn(block));
  known.set(block, held);
  return held;
}

export function textDirection(blocks: readonly Token[]): 'rtl' | undefined {
  const whole = { leftward: 0, all: 0, hasSentence: false };
  for (const block of blocks) {
    const { leftward, all, hasSentence } = lettersIn(block);
    whole.leftward += leftward;
    whole.all += all;
    whole.hasSentence ||= hasSentence;
  }
  return runsLeftward(whole) ? 'rtl' : undefined;
}

/** For the element of a block. */
export function way(block: Block) {
  const direction = directionOf(lettersIn(block));
  return direction === 'own' ? OWN : direction ? { dir: direction } : undefined;
}

/** For an item of a list and a cell of a table: they keep their edge. */
export function wayWithin(whole: Block, part: Block) {
  const direction = directionOf(lettersIn(part));
  return direction && direction !== directionOf(lettersIn(whole)) ? OWN : undefined;
}
const OWN = { 'data-own-direction': '' };
