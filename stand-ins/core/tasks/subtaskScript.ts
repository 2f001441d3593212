/** Runs that leave work to go on beside the chat. */
import { lead, liveFrame, opening, reply, type Script } from '../runs/script.ts';

/** Hands work to two helpers, and answers before they are done. */
export const subtasks: Script = function* (turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  yield* opening(turn);
  yield* lead(
    turn,
    say('Two helpers look into it. You can add something meanwhile.', '两个助手正在查，你可以随时补充。'),
    1,
  );
  yield liveFrame('backgroundTaskChanged', {
    conversationId: turn.conversationId,
    taskId: turn.id('stask', 0),
    change: 'started',
    status: 'running',
    state: 'running',
  });
  yield { pauseMs: 20_000 };
  yield* reply(say('They go on while we talk about something else.', '我们聊别的时，他们会继续工作。'));
};

/** Begins a goal that is pursued over several rounds. */
export const goal: Script = function* (turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  yield* opening(turn);
  yield liveFrame('backgroundTaskChanged', {
    conversationId: turn.conversationId,
    taskId: turn.id('ctask'),
    change: 'started',
    status: 'running',
    state: 'awaiting_criteria_confirmation',
  });
  yield* reply(
    say('I’ll work on it until it is done. Look at what that means first.', '我会一直做到完成。请先看看怎样才算完成。'),
  );
};
