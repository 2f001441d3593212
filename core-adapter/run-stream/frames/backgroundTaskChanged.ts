/** Says that a task which runs beside the chat has changed; who shows the tasks reads them again. */
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { type Read, record } from '../../../shared/reading/read.ts';
import { canonical, code, count, is } from '../../../shared/reading/values.ts';
import { taskId, tolerant } from '../../fact-forms/forms.ts';

export const CONVERSATION_BACKGROUND_TASK_CHANGED_FRAME_TYPE = RUN_FRAME_TYPES.backgroundTaskChanged;

const id = canonical(512);
const word = code(120);
const frame = record({
  type: is(CONVERSATION_BACKGROUND_TASK_CHANGED_FRAME_TYPE),
  runId: id,
  conversationId: id,
  taskId,
  change: word,
  status: word,
  state: word,
  afterSeq: count,
});
export type ConversationBackgroundTaskChangedFrame = Read<typeof frame>;
export const readConversationBackgroundTaskChangedFrame = tolerant(frame);
