/** Runs that begin behind a hidden window: they may need this computer before anybody looks again. */
import type { CoreActivity } from '../../core-adapter/core-access/coreActivity.ts';
import type { ChatSendAnswer } from '../../window-contract/requests/chat.ts';
import type { RunStartWhileHidden } from '../device-node/polling/devicePollPause.ts';
import type { HeldConversations } from './heldConversations.ts';

export interface RunStartsOptions {
  held: Pick<HeldConversations, 'ofRun'>;
  hiddenStart: RunStartWhileHidden;
  /** Hidden or minimised. */
  windowHidden(): boolean;
  activity: Pick<CoreActivity, 'note'>;
}

/** Every start goes through this, wherever the message was written. */
export type RunStarter = (start: () => Promise<ChatSendAnswer>) => Promise<ChatSendAnswer>;

export const createRunStarts =
  ({ held, hiddenStart, windowHidden, activity }: RunStartsOptions): RunStarter =>
  async start => {
    const hidden = windowHidden();
    hiddenStart.noteStart(hidden);
    activity.note();
    if (!hidden) return start();
    let runId: string | undefined;
    try {
      const answer = await start();
      if (answer.success) runId = answer.runId;
      return answer;
    } finally {
      if (runId === undefined) hiddenStart.noteFailedStart();
      else {
        hiddenStart.noteRunId(runId);
        hiddenStart.noteRunStatus(runId, held.ofRun(runId)?.state?.runs.get(runId)?.status);
      }
    }
  };
