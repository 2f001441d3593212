/** Runs that fail, and one of a Core that knows more than this application. */
import { event, live, opening, reply, type Script, step, write } from './script.ts';

export const failure: Script = function* (turn) {
  yield* opening(turn);
  yield { call: 'open' };
  yield* write(turn.chinese ? '这段回答写到一半就' : 'This answer breaks off in the middle of a');
  const error = { code: 'provider_unavailable', message: 'The selected model is unavailable.', retryable: true };
  yield event('run_failed', { error });
};

/** Unknown events, steps, keys and frames, and a number that is missing. */
export const newer: Script = function* (turn) {
  yield* opening(turn, undefined, {
    decider: { mode: 'jev', primary: 'jev', fallbackReason: null, shadow: null },
    routeRule: { rule: 'bound_folder_file_ops', outcome: 'override', reason: null },
    horizon: 'wide',
  });
  yield event('turn_mood_changed', { mood: 'curious' });
  yield step('horizon.scan', 'horizon', 'started', { fallbackText: { en: 'Looking around', zh: '正在四处看看' } });
  yield { skipped: 'contract_mismatch' };
  yield live('liveProgress', { text: 'Looking around' });
  yield { frame: 'turn_mood_delta', fields: { mood: 'calm' } };
  const text = turn.chinese
    ? '新的 Core 说了更多，但回答还是完整的。'
    : 'A newer Core says more, and the answer is whole.';
  yield* reply(text);
  yield event('assistant_content_done', { content: text, followUps: [{ id: 'more', text: 'Tell me more' }] });
  yield event(
    'billing_usage_committed',
    { billingSummary: { credits: 1, reasoningTokens: 24, effortTier: 'thinking' } },
    { region: 'moon' },
  );
  yield event('run_succeeded', {
    reply: { messageId: turn.id('message'), length: text.length, replyShape: 'text' },
    closure: { kind: 'completed', reasons: [] },
  });
};
