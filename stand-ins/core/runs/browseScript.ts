import { opening, reply, type Script } from './script.ts';

/** The computer that sent the message browses for it. What it says becomes the reply. */
export const browse: Script = function* (turn) {
  yield* opening(turn);
  const said = (yield { onDevice: true })?.with;
  const nobody = turn.chinese
    ? '没有可以浏览网页的电脑在线。'
    : 'No computer of yours could browse. Is the Local Runner running?';
  yield* reply(said || nobody);
};
