/** Answers as assistants write them: formulas beside prices, dates, notes, keys, texts from right to left. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { opening, reply, type Script } from './script.ts';

/** Each file in `answers/`, with the words that ask for it. */
const ASKED: Readonly<Record<string, RegExp>> = {
  equation: /\bequations?\b/i,
  'chinese-equations': /方程/,
  mortgage: /\bmortgage\b/i,
  router: /\brouter\b/i,
  coffee: /\bcoffee\b/i,
  water: /\bwater\b/i,
  readme: /\breadme\b/i,
  docker: /\bdocker\b/i,
  reunited: /\breunited\b/i,
  breaks: /\bbreaks\b/i,
  persian: /\bpersian\b|فارسی/i,
};
export const WRITTEN_ANSWERS = Object.keys(ASKED);

export const isAskedFor = (text: string): boolean => Object.values(ASKED).some(words => words.test(text));

export const writtenAnswer = (name: string): string =>
  readFileSync(join(import.meta.dirname, 'answers', `${name}.md`), 'utf8').trim();

export const written: Script = function* (turn) {
  const name =
    WRITTEN_ANSWERS.find(one => ASKED[one]!.test(turn.text)) ?? (turn.chinese ? 'chinese-equations' : 'equation');
  yield* opening(turn);
  yield* reply(writtenAnswer(name));
};
