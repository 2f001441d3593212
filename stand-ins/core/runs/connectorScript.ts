import { opening, reply, type Script } from './script.ts';

/** The computer asks a connector of its own, as the person who is signed in to it. */
export const connector: Script = function* (turn) {
  yield* opening(turn);
  const said = (yield { onDevice: true })?.with;
  const nobody = turn.chinese ? '这台电脑上没有可用的连接器。' : 'No connector on this computer can be used.';
  yield* reply(said || nobody);
};
