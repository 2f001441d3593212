/** The live frames of a run's stream by their type: who reads each, and where it goes in the state of the runs. */
import { RUN_FRAME_TYPES } from '../../core-contracts/run-stream/frameTypes.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { readAssistantRunCommentaryDeltaFrame } from '../conversation-facts/progress/assistantRunCommentary.ts';
import { readAssistantRunActivityFrame } from '../conversation-facts/progress/assistantRunDelivery.ts';
import { readAssistantRunTextSegmentFrame } from '../conversation-facts/progress/assistantRunTextSegments.ts';
import { readAssistantRunBrowserCursorFrame } from '../run-step-facts/browser/browserFacts.ts';
import {
  readAssistantRunUiComponentDeltaFrame,
  readAssistantRunUiComponentDowngradingFrame,
  readAssistantRunUiComponentOpenFrame,
  readAssistantRunUiWidgetChunkFrame,
} from '../ui-components/componentFrames.ts';
import { readAssistantRunDraftDeltaFrame } from './frames/assistantRunDraftDelta.ts';
import { readAssistantRunReplySegmentFrame } from './frames/assistantRunReplySegments.ts';
import { readAssistantRunDeltaFrame } from './frames/assistantRunTextDelta.ts';
import { readConversationBackgroundTaskChangedFrame } from './frames/backgroundTaskChanged.ts';
import { readAssistantRunLiveProgressFrame } from './frames/runLiveProgress.ts';
import { readRunStatusLineFrame } from './frames/statusLine.ts';
import { readAssistantRunStepProgressFrame } from './frames/stepProgress.ts';
import { readAssistantRunToolOutputFrame } from './frames/toolOutput.ts';
import {
  applyActivityFrame,
  applyBrowserCursorFrame,
  applyCommentaryDeltaFrame,
  applyDraftDeltaFrame,
  applyReplySegmentFrame,
  applyStepProgressFrame,
  applyTextDeltaFrame,
  applyTextSegmentFrame,
  applyUiComponentFrame,
} from './liveFolds.ts';
import type { AssistantRunState } from './state/runState.ts';

interface Kind<Frame> {
  read: (input: unknown) => Frame | null;
  /** Left out where a frame is only passed on. */
  fold?: (state: AssistantRunState, frame: Frame) => AssistantRunState;
}
const kind = <Frame>(read: Kind<Frame>['read'], fold?: Kind<Frame>['fold']): Kind<Frame> => ({
  read,
  ...(fold && { fold }),
});

const types = RUN_FRAME_TYPES;
const draftDelta = kind(readAssistantRunDraftDeltaFrame, applyDraftDeltaFrame);
const KINDS = {
  [types.delta]: kind(readAssistantRunDeltaFrame, applyTextDeltaFrame),
  [types.textSegment]: kind(readAssistantRunTextSegmentFrame, applyTextSegmentFrame),
  [types.replySegment]: kind(readAssistantRunReplySegmentFrame, applyReplySegmentFrame),
  [types.commentaryDelta]: kind(readAssistantRunCommentaryDeltaFrame, applyCommentaryDeltaFrame),
  [types.activity]: kind(readAssistantRunActivityFrame, applyActivityFrame),
  [types.stepProgress]: kind(readAssistantRunStepProgressFrame, applyStepProgressFrame),
  [types.toolOutput]: kind(readAssistantRunToolOutputFrame),
  [types.statusLine]: kind(readRunStatusLineFrame),
  [types.liveProgress]: kind(readAssistantRunLiveProgressFrame),
  [types.backgroundTaskChanged]: kind(readConversationBackgroundTaskChangedFrame),
  [types.browserCursor]: kind(readAssistantRunBrowserCursorFrame, applyBrowserCursorFrame),
  [types.draftDelta]: draftDelta,
  [types.webpageDraftDelta]: draftDelta,
  [types.webpageDraftProgress]: draftDelta,
  [types.uiComponentOpen]: kind(readAssistantRunUiComponentOpenFrame, applyUiComponentFrame),
  [types.uiComponentDelta]: kind(readAssistantRunUiComponentDeltaFrame, applyUiComponentFrame),
  [types.uiComponentDowngrading]: kind(readAssistantRunUiComponentDowngradingFrame, applyUiComponentFrame),
  [types.uiWidgetChunk]: kind(readAssistantRunUiWidgetChunkFrame, applyUiComponentFrame),
};
type Kinds = typeof KINDS;
type FrameOf<K> = K extends Kind<infer Frame> ? Frame : never;

/** A live frame as its reader left it, under the type that it came with. */
export type LiveFrame = { [Type in keyof Kinds]: { type: Type; frame: FrameOf<Kinds[Type]> } }[keyof Kinds];

const byType: ReadonlyMap<unknown, Kind<unknown>> = new Map(Object.entries(KINDS) as [string, Kind<unknown>][]);

/** Null when the type is unknown here or the frame breaks the rules of its type. */
export function readLiveFrame(input: unknown): LiveFrame | null {
  if (!isRecord(input)) return null;
  const type = own(input, 'type');
  const frame = byType.get(type)?.read(input) ?? null;
  return frame === null ? null : ({ type, frame } as LiveFrame);
}

/** The state with the frame in it; the very same state when the frame changes nothing or is only passed on. */
export const foldLiveFrame = (state: AssistantRunState, { type, frame }: LiveFrame): AssistantRunState =>
  byType.get(type)?.fold?.(state, frame) ?? state;

/** Whether frames of this type change no state, so that who follows the run has to be handed each of them. */
export const isHandedOn = ({ type }: LiveFrame): boolean => !byType.get(type)?.fold;
