import { opening, reply, type Script, tool } from './script.ts';

/** The assistant types the command in backticks into a terminal beside the chat. What the computer says becomes the reply. */
export const terminal: Script = function* (turn) {
  yield* opening(turn);
  const said = (yield { onDevice: true })?.with;
  if (said) {
    yield* tool(turn, 'tool.app.terminal.send', {
      title: turn.chinese ? '在终端中输入' : 'Typed into the terminal',
      result: { app: { count: 1, bytes: null } },
    });
  }
  const nobody = turn.chinese
    ? '没有可以使用终端的文件夹。请先在旁边打开一个终端。'
    : 'There is no folder with a terminal. Open one beside this chat first.';
  yield* reply(said || nobody);
};
