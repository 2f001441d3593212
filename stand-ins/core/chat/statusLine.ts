import type { AssistantRunV1 } from '../../../core-contracts/assistant-run/answers.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import type { Core } from '../core.ts';
import { iso } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';

const WORDS = {
  running: { zh: '正在处理', en: 'Working on it' },
  waiting: { zh: '等你回复', en: 'Waiting for you' },
  completed: { zh: '已完成', en: 'Done' },
  failed: { zh: '未能完成', en: 'Not finished' },
  stopped: { zh: '已停止', en: 'Stopped' },
  greeting: { zh: '今天想做点什么？', en: 'What shall we do today?' },
};
const STATES = { succeeded: 'completed', failed: 'failed', timed_out: 'failed', cancelled: 'stopped' } as const;
const endOf = ({ status }: AssistantRunV1) =>
  Object.hasOwn(STATES, status) ? STATES[status as keyof typeof STATES] : null;

/** What the status strip shows of a run, or where there is none. */
export function statusLineOf(run: (AssistantRunV1 & { waitingUser?: unknown }) | null, at: number, lang = 'zh') {
  const state = run ? (endOf(run) ?? (run.waitingUser ? 'waiting' : 'running')) : 'greeting';
  return {
    runId: run?.runId ?? null,
    kind: run ? 'phase' : 'greeting',
    state: run ? state : 'completed',
    source: 'system',
    code: state,
    text: WORDS[state],
    lang,
    fallbackText: lang === 'en' ? WORDS[state].en : WORDS[state].zh,
    at: iso(at),
  };
}

export function statusLineHandlers({ accounts, clock, conversations }: Core) {
  return serve(runRoutes, accounts.signedIn, {
    greeting: ({ values }) => ok({ statusLine: statusLineOf(null, clock.now(), values.lang) }),
    statusLine({ account, values: { runId } }) {
      const run = conversations.run(runId, account.userId);
      if (!run) return notFound('run');
      return ok({ runId, terminal: endOf(run) !== null, statusLine: statusLineOf(run, clock.now()) });
    },
  });
}
