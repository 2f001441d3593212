import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { iso } from './accounts.ts';
import type { Core } from './core.ts';
import { notFound, ok, serve } from './handlers.ts';

const WORDS = {
  running: { zh: '正在处理', en: 'Working on it' },
  completed: { zh: '已完成', en: 'Done' },
  failed: { zh: '未能完成', en: 'Not finished' },
  stopped: { zh: '已停止', en: 'Stopped' },
  greeting: { zh: '今天想做点什么？', en: 'What shall we do today?' },
};
const STATES = { succeeded: 'completed', failed: 'failed', timed_out: 'failed', cancelled: 'stopped' } as const;

export function statusLineHandlers({ accounts, clock, conversations }: Core) {
  const line = (runId: string | null, state: keyof typeof WORDS, lang = 'zh') => ({
    runId,
    kind: runId ? 'phase' : 'greeting',
    state: runId ? state : 'completed',
    source: 'system',
    code: state,
    text: WORDS[state],
    lang,
    fallbackText: lang === 'en' ? WORDS[state].en : WORDS[state].zh,
    at: iso(clock.now()),
  });
  return serve(runRoutes, accounts.signedIn, {
    greeting: ({ values }) => ok({ statusLine: line(null, 'greeting', values.lang) }),
    statusLine({ account, values: { runId } }) {
      const run = conversations.run(runId, account.userId);
      if (!run) return notFound('run');
      const ended = Object.hasOwn(STATES, run.status) ? STATES[run.status as keyof typeof STATES] : null;
      return ok({ runId, terminal: ended !== null, statusLine: line(runId, ended ?? 'running') });
    },
  });
}
