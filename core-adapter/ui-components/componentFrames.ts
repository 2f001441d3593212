/** Reads the live frames that carry a component before Core commits it. Core is strict about them, and so is this. */
import { RUN_FRAME_TYPES } from '../../core-contracts/run-stream/frameTypes.ts';
import { RUN_STREAM_HEADERS } from '../../core-contracts/run-stream/values.ts';
import {
  UI_COMPONENT_LIMITS,
  UI_COMPONENT_V11_READ_LIMITS,
  UI_STREAM_LIMITS,
  UI_WIDGET_LIMITS,
} from '../../core-contracts/ui-components/limits.ts';
import { exact, optional, orNull, type Read, type Reader, to, variants } from '../../shared/reading/read.ts';
import { canonical, count, int, is, text } from '../../shared/reading/values.ts';
import { checklistItem, groupHead, timelineItem } from './componentElements.ts';
import { placement } from './envelope.ts';
import { componentId, componentName, componentTier, within } from './specs/forms.ts';
import { streamedTableColumns, tableRow } from './specs/tableSpec.ts';

export const UI_STREAM_COMPILE_HEADER = RUN_STREAM_HEADERS.uiStream;
export const ASSISTANT_RUN_UI_COMPONENT_OPEN_FRAME_TYPE = RUN_FRAME_TYPES.uiComponentOpen;
export const ASSISTANT_RUN_UI_COMPONENT_DELTA_FRAME_TYPE = RUN_FRAME_TYPES.uiComponentDelta;
export const ASSISTANT_RUN_UI_COMPONENT_DOWNGRADING_FRAME_TYPE = RUN_FRAME_TYPES.uiComponentDowngrading;
export const ASSISTANT_RUN_UI_WIDGET_CHUNK_FRAME_TYPE = RUN_FRAME_TYPES.uiWidgetChunk;
export { UI_STREAM_LIMITS };

/** Ids of runs and of messages. */
export const streamId = canonical(512);
export const generation = int(1);
export const ordinal = int(0, 63);
export const headTitle = text(UI_COMPONENT_LIMITS.titleChars);

const head = to(
  exact({ tier: componentTier, component: componentName, title: optional(headTitle) }),
  ({ tier, component, title = null }) => ({ tier, component, title }),
);

const open = exact({
  type: is(ASSISTANT_RUN_UI_COMPONENT_OPEN_FRAME_TYPE),
  runId: streamId,
  messageId: streamId,
  componentId,
  ordinal,
  attemptGeneration: generation,
  source: is('chat_answer'),
  component: head,
  placement,
  textOffset: count,
  afterSeq: count,
});
export type UiComponentOpenFrame = Read<typeof open>;
export const readAssistantRunUiComponentOpenFrame = orNull(open);

const element = <const Path extends string, Value>(path: Path, last: number, value: Reader<Value>) => ({
  type: is(ASSISTANT_RUN_UI_COMPONENT_DELTA_FRAME_TYPE),
  runId: streamId,
  componentId,
  attemptGeneration: generation,
  deltaSeq: int(1, UI_STREAM_LIMITS.deltasPerComponent),
  afterSeq: count,
  path: is(path),
  index: int(0, last),
  value: within(UI_STREAM_LIMITS.deltaValueBytes, value),
});
const delta = variants('path', {
  columns: exact(element('columns', 0, streamedTableColumns)),
  rows: exact(element('rows', UI_COMPONENT_LIMITS.inlineRows - 1, tableRow)),
  items: exact(element('items', UI_COMPONENT_V11_READ_LIMITS.timelineItems - 1, timelineItem)),
  'groups.items': exact({
    ...element('groups.items', UI_COMPONENT_V11_READ_LIMITS.checklistItemsPerGroup - 1, checklistItem),
    group: groupHead,
  }),
});
export type UiComponentDeltaFrame = Read<typeof delta>;
export const readAssistantRunUiComponentDeltaFrame = orNull(delta);

const downgrading = exact({
  type: is(ASSISTANT_RUN_UI_COMPONENT_DOWNGRADING_FRAME_TYPE),
  runId: streamId,
  componentId,
  attemptGeneration: generation,
  afterSeq: count,
});
export type UiComponentDowngradingFrame = Read<typeof downgrading>;
export const readAssistantRunUiComponentDowngradingFrame = orNull(downgrading);

const chunk = exact({
  type: is(ASSISTANT_RUN_UI_WIDGET_CHUNK_FRAME_TYPE),
  runId: text(512),
  componentId,
  attemptGeneration: generation,
  seq: int(1, 100_000),
  chunk: text(UI_WIDGET_LIMITS.streamChunkChars, 0),
  afterSeq: count,
});
export type UiWidgetChunkFrame = Read<typeof chunk>;
export const readAssistantRunUiWidgetChunkFrame = orNull(chunk);
