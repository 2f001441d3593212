/** Runs that fail, and one of a Core that knows more than this application. */
import { FOLDER_AUTO_CREATE_LOCATION } from '../../../core-contracts/projects/projectFolders.ts';
import { event, liveFrame, opening, reply, type Script, step, type Turn, write } from './script.ts';

export const failure: Script = function* (turn) {
  yield* opening(turn);
  yield { call: 'open' };
  yield* write(turn.chinese ? '这段回答写到一半就' : 'This answer breaks off in the middle of a');
  const error = { code: 'provider_unavailable', message: 'The selected model is unavailable.', retryable: true };
  yield event('run_failed', { error });
};

/** Unknown events, steps, keys and frames, and a number that is missing. */
export const newerScript: Script = function* (turn) {
  yield* opening(turn, undefined, {
    decider: { mode: 'jev', primary: 'jev', fallbackReason: null, shadow: null },
    routeRule: { rule: 'bound_folder_file_ops', outcome: 'override', reason: null },
    horizon: 'wide',
  });
  yield event('turn_mood_changed', { mood: 'curious' });
  yield step('horizon.scan', 'horizon', 'started', { fallbackText: { en: 'Looking around', zh: '正在四处看看' } });
  yield { skipped: 'contract_mismatch' };
  yield liveFrame('liveProgress', { text: 'Looking around' });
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

/**
 * Its project needs a folder on the user's computer; "/folder old" speaks of a computer that is too old to make one, and
 * "/folder mine" of work that goes on only in a folder of the user's own.
 */
export const folder: Script = function* (turn) {
  yield* opening(turn);
  yield* reply(turn.chinese ? '行程已经排好。' : 'The trip is planned.');
  const { chinese, runId } = turn;
  if (isMine(turn)) {
    const name = chinese ? '整理照片' : 'Sort the photos';
    yield event('run_succeeded', {
      bindFolder: { projectId: null, name, reason: 'folder_needed', resumeRunId: runId },
    });
    return;
  }
  yield event(
    'run_succeeded',
    isOld(turn) ? { folderAutoCreateUnavailable: UPDATE_FIRST } : { folderAutoCreate: askOf(turn) },
  );
};

const isMine = ({ text }: Turn) => /\bmine\b|我的/.test(text);
const isOld = ({ text }: Turn) => /\bold\b|旧/.test(text);
const UPDATE_FIRST = {
  kind: 'folder_auto_create_unavailable',
  reason: 'desktop_update_required',
  location: 'cloud_conversation',
  action: 'update_desktop',
  blocking: false,
};
const askOf = ({ id, chinese, runId }: Turn) => {
  const name = chinese ? '海边旅行' : 'Trip to the sea';
  const facts = { kind: 'folder_auto_create', projectId: id('workspace_project'), name, slug: name };
  return { ...facts, location: FOLDER_AUTO_CREATE_LOCATION, blocking: false, resumeRunId: runId };
};

/** As a computer finds it among the folders that it is to make. */
export function folderRequestsOf(turn: Turn) {
  if (isOld(turn) || isMine(turn)) return [];
  const { kind: _, blocking: __, ...item } = askOf(turn);
  return [{ ...item, conversationId: turn.conversationId }];
}
