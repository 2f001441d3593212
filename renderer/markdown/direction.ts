/**
 * Which way a text runs. The share of its letters decides, whatever comes first: sentences in Arabic, Hebrew and Persian
 * often begin with a name or a command.
 */
import type { Token, Tokens } from './lexer.ts';

/**
 * Null goes along with what is around it. `own` are names: they stand where that stands, but their signs follow their
 * letters. In a Persian list, `C++` has its plus signs at the right.
 */
export type Direction = 'rtl' | 'ltr' | 'own' | null;

const LEFTWARD = '\\u0590-\\u08ff\\u200c\\ufb1d-\\ufdff\\ufe70-\\ufefc';
const IDEOGRAPHS = '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}]';
const IN_WORD = "[\\p{L}\\p{M}'’]";
const SMALL = `(?![${LEFTWARD}])[\\p{Ll}\\p{Lo}]`;

const ANY_LEFTWARD = new RegExp(`[${LEFTWARD}]`);
const LEFTWARD_SENTENCE = new RegExp(
  `(?<![${LEFTWARD}])(?:[${LEFTWARD}]+[^\\p{L}${LEFTWARD}]+){2}(?=[${LEFTWARD}])\\p{L}`,
  'u',
);
/** Three words in a row, small ones where there are capitals: names alone make no sentence. */
const SENTENCE = new RegExp(`(?<!${IN_WORD})(?:${SMALL}${IN_WORD}*,? ){2}${SMALL}|${IDEOGRAPHS}{5}`, 'u');
/** `Dear Sara,` is no name. */
const ENDS_WORDS = /\p{L}[,.:;!?](?:\s|$)/u;
const ENDS_LEFTWARD_WORDS = new RegExp(`[${LEFTWARD}][,.!?،؟](?:\\s|$)`);
/** It runs from left to right within any text, as code does. */
const ADDRESS = /(?<![!-~])[!-~]*(?:[@/\\]|\w\.\w)[!-~]*/g;
const LETTER = /\p{L}/u;
const NO_LETTERS = /\P{L}+/gu;
const NOT_LEFTWARD = new RegExp(`[^${LEFTWARD}]+`, 'g');
const NO_IDEOGRAPHS = new RegExp(`[^${IDEOGRAPHS.slice(1)}+`, 'gu');
/** One of them says as much as three letters. */
const IDEOGRAPH_COUNTS = 3;

function shareOf(words: string) {
  const text = words.replace(ADDRESS, ' ');
  const letters = text.replace(NO_LETTERS, '');
  return {
    leftward: letters.replace(NOT_LEFTWARD, '').length,
    all: letters.length + (IDEOGRAPH_COUNTS - 1) * letters.replace(NO_IDEOGRAPHS, '').length,
    hasSentence: SENTENCE.test(text),
  };
}

/** One block of a text, with all that is in it. */
export function directionOf(words: string): Direction {
  if (!ANY_LEFTWARD.test(words)) {
    if (SENTENCE.test(words) || ENDS_WORDS.test(words)) return 'ltr';
    return LETTER.test(words) ? 'own' : null;
  }
  const { leftward, all, hasSentence } = shareOf(words);
  const isMost = leftward * 2 > all;
  if (hasSentence && !isMost) return 'ltr';
  // A third is enough where the others are names.
  const isEnough = leftward * 3 >= all && LEFTWARD_SENTENCE.test(words);
  if (isEnough || (isMost && ENDS_LEFTWARD_WORDS.test(words))) return 'rtl';
  // A single word may be followed by what it means: a growing list of them must not change sides with each.
  return leftward === all ? 'own' : null;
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

interface Known {
  direction: Direction;
  isLeftwardAnywhere: boolean;
  /** Of what is around it. The page itself runs from left to right. */
  around?: 'rtl' | undefined;
}
/** A growing text is read only where it grows: all other blocks stay the same objects. */
const known = new WeakMap<Block, Known>();
function knownOf(block: Block): Known {
  const held = known.get(block);
  if (held) return held;
  const words = wordsIn(block);
  const read = { direction: directionOf(words), isLeftwardAnywhere: ANY_LEFTWARD.test(words) };
  known.set(block, read);
  return read;
}

const isDecided = (block: Block) => ['rtl', 'ltr'].includes(knownOf(block).direction ?? '');
const runsLeftward = (block: Block) => {
  const { direction, isLeftwardAnywhere } = knownOf(block);
  return direction === 'rtl' || (direction === 'own' && isLeftwardAnywhere);
};

/** Names go along with the text before them, and at its beginning with what follows. */
export function followDirections(blocks: readonly Token[]): void {
  if (!blocks.some(block => knownOf(block).isLeftwardAnywhere)) return;
  const first = blocks.find(isDecided) ?? blocks.find(block => knownOf(block).direction === 'own');
  let isLeftward = first !== undefined && runsLeftward(first);
  for (const block of blocks) {
    if (isDecided(block)) isLeftward = runsLeftward(block);
    else knownOf(block).around = isLeftward ? 'rtl' : undefined;
  }
}

const OWN = { 'data-own-direction': '' };

/** For the element of a block. */
export function way(block: Block) {
  const { direction, around } = knownOf(block);
  if (direction === 'own') return { ...OWN, dir: around };
  return { dir: direction ?? around };
}

/** For an item of a list and a cell of a table: they keep their edge. */
export function wayWithin(whole: Block, part: Block) {
  const around = knownOf(whole);
  if (!around.isLeftwardAnywhere) return;
  const { direction } = knownOf(part);
  return direction && direction !== around.direction ? OWN : undefined;
}
