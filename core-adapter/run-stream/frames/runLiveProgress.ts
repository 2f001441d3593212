/** What a run tells of the call that it has open. Core decides what is in it, and it is shown as it comes. */
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { asSent, type JsonRecord, type Reader, record, where } from '../../../shared/reading/read.ts';
import { canonical, is } from '../../../shared/reading/values.ts';
import { tolerant } from '../../fact-forms/forms.ts';
import { jsonWithin } from '../../ui-components/specs/forms.ts';

const ASSISTANT_RUN_LIVE_PROGRESS_FRAME_TYPE = RUN_FRAME_TYPES.liveProgress;

const MAX_SIZE = 64 * 1024;
const MAX_DEPTH = 32;

const identity = record({ type: is(ASSISTANT_RUN_LIVE_PROGRESS_FRAME_TYPE), runId: canonical(512) });
export type AssistantRunLiveProgressFrame = JsonRecord & {
  type: typeof ASSISTANT_RUN_LIVE_PROGRESS_FRAME_TYPE;
  runId: string;
};
const frame = where(asSent(identity), value =>
  jsonWithin(value, MAX_SIZE, MAX_DEPTH),
) as Reader<AssistantRunLiveProgressFrame>;
export const readAssistantRunLiveProgressFrame = tolerant(frame);
