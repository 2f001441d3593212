import { opening, reply, type Script } from './script.ts';

/** The assistant types the command in backticks into a terminal beside the chat. What the computer says becomes the reply. */
export const terminal: Script = function* (turn) {
  yield* opening(turn);
  const said = (yield { onDevice: true })?.with;
  const nobody = turn.chinese
    ? '没有可以使用终端的文件夹。请先在旁边打开一个终端。'
    : 'There is no folder with a terminal. Open one beside this chat first.';
  yield* reply(said || nobody);
};
