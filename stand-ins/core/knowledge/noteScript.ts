import { opening, reply, type Script } from '../runs/script.ts';

/** The note itself is written by the person's computer. */
export const note: Script = function* (turn) {
  yield* opening(turn);
  const words = turn.chinese
    ? '如果你在“知识”里允许写回笔记，它会出现在你的笔记文件夹里。'
    : 'It will be in your folder of notes, if you let VeskBrell write there (under Knowledge).';
  yield* reply(words);
};
