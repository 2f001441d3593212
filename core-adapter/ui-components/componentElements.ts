/** The pieces of a component that come one by one while the reply is written. */
import { UI_COMPONENT_LIMITS, UI_COMPONENT_V11_READ_LIMITS } from '../../core-contracts/ui-components/limits.ts';
import { ISO_DATE_OR_MINUTE } from '../../core-contracts/ui-components/values.ts';
import { exact, list, optional, type Read, to, where } from '../../shared/reading/read.ts';
import { int, like } from '../../shared/reading/values.ts';
import { itemId, oneLine, trimmedText } from './specs/forms.ts';

const limits = UI_COMPONENT_V11_READ_LIMITS;
const { evidenceRefs } = UI_COMPONENT_LIMITS;

export const timelineItem = to(
  where(
    exact({
      id: itemId,
      title: oneLine(120),
      at: optional(like(ISO_DATE_OR_MINUTE)),
      day: optional(int(1, 366)),
      slot: optional(oneLine(40)),
      lane: optional(itemId),
      detail: optional(trimmedText(limits.detailChars)),
      evidence: optional(list(int(0, evidenceRefs - 1), evidenceRefs)),
    }),
    ({ at, day, slot }) => at !== undefined || day !== undefined || slot !== undefined,
  ),
  ({ id, at = null, day = null, slot = null, lane = null, title, detail = null }) => ({
    id,
    at,
    day,
    slot,
    lane,
    title,
    detail,
  }),
);
export type UiTimelineItem = Read<typeof timelineItem>;

const itemText = trimmedText(limits.textChars);
export const checklistItem = to(
  exact({ id: itemId, text: itemText, note: optional(itemText), timeLabel: optional(oneLine(40)) }),
  ({ id, text, note = null, timeLabel = null }) => ({ id, text, note, timeLabel }),
);
export type UiChecklistItem = Read<typeof checklistItem>;

/** Names the group of a checklist that an item belongs to. */
export const groupHead = to(
  exact({
    index: int(0, limits.checklistGroups - 1),
    id: optional(itemId),
    label: optional(oneLine(80)),
    timeLabel: optional(oneLine(40)),
  }),
  ({ index, id = null, label = null, timeLabel = null }) => ({ index, id, label, timeLabel }),
);
export type UiChecklistGroupHead = Read<typeof groupHead>;
