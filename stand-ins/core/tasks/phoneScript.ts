import { opening, reply, type Script } from '../runs/script.ts';

/** What the phone writes follows by itself. */
export const phone: Script = function* (turn) {
  yield* opening(turn);
  const words = turn.chinese ? '几秒钟后，你的手机会往这里发一条消息。' : 'In a few seconds your phone writes here.';
  yield* reply(words);
};
