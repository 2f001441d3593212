/** A component while Core has not committed it: a skeleton that fills as its pieces arrive. */
import {
  UI_COMPONENT_LIMITS,
  UI_COMPONENT_V11_READ_LIMITS,
  UI_STREAM_LIMITS,
  UI_WIDGET_LIMITS,
} from '../../core-contracts/ui-components/limits.ts';
import {
  ifReads,
  isRecord,
  type JsonRecord,
  list,
  nullable,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  to,
} from '../../shared/reading/read.ts';
import { byteLength, count, int, is, text } from '../../shared/reading/values.ts';
import { checklistItem, groupHead, timelineItem, type UiChecklistGroupHead } from './componentElements.ts';
import {
  generation,
  headTitle,
  ordinal,
  streamId,
  type UiComponentDeltaFrame,
  type UiComponentDowngradingFrame,
  type UiComponentOpenFrame,
  type UiWidgetChunkFrame,
} from './componentFrames.ts';
import { componentId, componentName, componentTier } from './specs/forms.ts';
import { streamedTableColumns, tableRow } from './specs/tableSpec.ts';

/** An element as a draft holds it, where what is absent is null. */
const heldElement =
  <T>(read: Reader<T>): Reader<T> =>
  value =>
    isRecord(value)
      ? read(Object.fromEntries(Object.entries(value).filter(([, member]) => member !== null)))
      : undefined;

const heldItem = heldElement(checklistItem);
const heldHead = heldElement(groupHead);
const group: Reader<UiChecklistGroupHead & { items: (Read<typeof checklistItem> | null)[] }> = value => {
  if (!isRecord(value) || !Array.isArray(value.items)) return undefined;
  const { index, id, label, timeLabel } = value as JsonRecord;
  const head = heldHead({ index, id: id ?? null, label: label ?? null, timeLabel: timeLabel ?? null });
  return head && { ...head, items: value.items.map(item => heldItem(item) ?? null) };
};

/** The slots of a list, where one that holds nothing yet, or nothing readable, is null. */
const slots = <T>(read: Reader<T>, max: number) => list(orNull(read), max);

const liveDraft = record({
  componentId,
  runId: streamId,
  messageId: streamId,
  ordinal,
  attemptGeneration: generation,
  source: is('chat_answer'),
  tier: componentTier,
  component: componentName,
  title: nullable(headTitle),
  afterParagraph: int(0, 500),
  textOffset: count,
  afterSeq: count,
  deltaSeq: int(0, UI_STREAM_LIMITS.deltasPerComponent),
  columns: nullable(streamedTableColumns),
  rows: slots(tableRow, UI_COMPONENT_LIMITS.inlineRows),
  items: slots(heldElement(timelineItem), UI_COMPONENT_V11_READ_LIMITS.timelineItems),
  groups: slots(group, UI_COMPONENT_V11_READ_LIMITS.checklistGroups),
  /** Core is putting a simpler component in its place. */
  downgrading: ifReads(is(true)),
  /** The code of a widget up to its last chunk, and how many bytes that makes. */
  widget: ifReads(
    record({
      code: text(UI_WIDGET_LIMITS.codeBytes, 0),
      seq: int(1, 100_000),
      bytes: int(0, UI_WIDGET_LIMITS.codeBytes),
    }),
  ),
});
export type UiComponentLiveDraft = Readonly<Read<typeof liveDraft>>;
export const readLiveDraft = orNull(liveDraft);
type Held = UiComponentLiveDraft | null | undefined;

const update = to(
  record({ sessionId: orNull(text(Number.POSITIVE_INFINITY, 0)), runId: streamId, drafts: readable(liveDraft) }),
  ({ sessionId, runId, drafts }) => ({ sessionId, runId, drafts: drafts.filter(draft => draft.runId === runId) }),
);
export type AssistantRunUiComponentLiveUpdate = Read<typeof update>;
export const readAssistantRunUiComponentLiveUpdate = orNull(update);

/** A run's drafts in the order of their places in the reply. */
export const uiComponentLiveDraftList = (
  drafts: ReadonlyMap<string, UiComponentLiveDraft> | undefined,
): UiComponentLiveDraft[] => [...(drafts?.values() ?? [])].sort((left, right) => left.ordinal - right.ordinal);

const HEAD = ['tier', 'component', 'title', 'ordinal', 'afterParagraph', 'textOffset', 'messageId'] as const;

/** The skeleton that a frame opens. It keeps what the same attempt has filled in already. */
export function applyUiComponentOpenFrame(previous: Held, frame: UiComponentOpenFrame): UiComponentLiveDraft {
  const { componentId, runId, messageId, ordinal, attemptGeneration, source, textOffset } = frame;
  const held = previous?.attemptGeneration === attemptGeneration ? previous : null;
  const next: UiComponentLiveDraft = {
    componentId,
    runId,
    messageId,
    ordinal,
    attemptGeneration,
    source,
    ...frame.component,
    afterParagraph: frame.placement.afterParagraph,
    textOffset,
    afterSeq: held?.afterSeq ?? frame.afterSeq,
    deltaSeq: held?.deltaSeq ?? 0,
    columns: held?.columns ?? null,
    rows: held?.rows ?? [],
    items: held?.items ?? [],
    groups: held?.groups ?? [],
  };
  return held && HEAD.every(key => held[key] === next[key]) ? held : next;
}

/** A copy of the slots with this one filled. Slots that it passes over are null. */
function filled<T>(slots: readonly (T | null)[], index: number, value: T): (T | null)[] {
  const copy = slots.slice();
  while (copy.length < index) copy.push(null);
  copy[index] = value;
  return copy;
}

/** The draft with one more element; the draft as it was when the element is late or belongs to another kind. */
export function applyUiComponentDeltaFrame<Draft extends Held>(
  previous: Draft,
  frame: UiComponentDeltaFrame,
): Draft | UiComponentLiveDraft {
  const { attemptGeneration, deltaSeq } = frame;
  if (!previous || previous.attemptGeneration !== attemptGeneration || deltaSeq <= previous.deltaSeq) return previous;
  const { component, groups } = previous;
  if (component === 'table' && frame.path === 'columns') return { ...previous, deltaSeq, columns: frame.value };
  if (component === 'table' && frame.path === 'rows') {
    return { ...previous, deltaSeq, rows: filled(previous.rows, frame.index, frame.value) };
  }
  if (component === 'timeline' && frame.path === 'items') {
    return { ...previous, deltaSeq, items: filled(previous.items, frame.index, frame.value) };
  }
  if (component !== 'checklist' || frame.path !== 'groups.items') return previous;
  const { index, id, label, timeLabel } = frame.group;
  const held = groups[index];
  const group = {
    index,
    id: id ?? held?.id ?? null,
    label: label ?? held?.label ?? null,
    timeLabel: timeLabel ?? held?.timeLabel ?? null,
    items: filled(held?.items ?? [], frame.index, frame.value),
  };
  return { ...previous, deltaSeq, groups: filled(groups, index, group) };
}

export function applyUiComponentDowngradingFrame<Draft extends Held>(
  previous: Draft,
  frame: UiComponentDowngradingFrame,
): Draft | UiComponentLiveDraft {
  if (!previous || previous.attemptGeneration !== frame.attemptGeneration || previous.downgrading) return previous;
  return { ...previous, downgrading: true };
}

/** The widget's code with one more chunk. Code with a hole would run as something else, so it stops at the first one. */
export function applyUiWidgetChunkFrame<Draft extends Held>(
  previous: Draft,
  frame: UiWidgetChunkFrame,
): Draft | UiComponentLiveDraft {
  if (!previous || previous.attemptGeneration !== frame.attemptGeneration || previous.tier !== 'sandbox') {
    return previous;
  }
  const { code, seq, bytes } = previous.widget ?? { code: '', seq: 0, bytes: 0 };
  const total = bytes + byteLength(frame.chunk);
  if (frame.seq !== seq + 1 || total > UI_WIDGET_LIMITS.codeBytes) return previous;
  return { ...previous, widget: { code: code + frame.chunk, seq: frame.seq, bytes: total } };
}
