/** Reads the components that a run committed or refused, from its events and from a snapshot of the run. */
import { PROGRESS_STEP_EVENT } from '../../core-contracts/assistant-run/envelope.ts';
import { STEP_KEY } from '../../core-contracts/factValues.ts';
import {
  UI_COMPONENT_REJECTED_STEP_ID,
  UI_COMPONENT_SOURCES,
  UI_COMPONENT_STEP_ID,
  UI_DOWNGRADE_OUTCOMES,
  UI_DOWNGRADE_REASONS,
} from '../../core-contracts/ui-components/values.ts';
import {
  isRecord,
  type JsonRecord,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  record,
  self,
  to,
  where,
} from '../../shared/reading/read.ts';
import { int, is, like, oneOf } from '../../shared/reading/values.ts';
import { type EnvelopeRules, observation, readEnvelope } from '../fact-forms/observation.ts';
import { placement, readUiComponentEnvelope, type UiComponentEnvelope } from './envelope.ts';
import { componentId, componentTier, fallbackText, oneLine } from './specs/forms.ts';

const MAX_SNAPSHOT_ENTRIES = 64;
const MAX_COUNTED_ISSUES = 8;

const factBase = {
  componentId,
  ordinal: int(0, 63),
  source: or(oneOf(UI_COMPONENT_SOURCES), 'chat_answer'),
  taskId: orNull(oneLine(160)),
  stepKey: orNull(like(STEP_KEY)),
};
const reasonCode = like(/^[a-z][a-z0-9_.]{0,63}$/);

/** What Core put a simpler component in the place of. */
const downgradedFrom = record({
  tier: orNull(componentTier),
  component: orNull(oneLine(64)),
  reasonCode: oneOf(UI_DOWNGRADE_REASONS),
  issues: self(({ schemaIssues }) =>
    Array.isArray(schemaIssues) ? Math.min(schemaIssues.length, MAX_COUNTED_ISSUES) : 0,
  ),
});
const downgradeFailed = to(
  record({
    attempted: is(true),
    outcome: oneOf(UI_DOWNGRADE_OUTCOMES),
    replacementReasonCode: orNull(reasonCode),
  }),
  ({ attempted: _, ...rest }) => rest,
);

const envelope: Reader<UiComponentEnvelope> = value => readUiComponentEnvelope(value) ?? undefined;
const shown = where(
  record({
    ...factBase,
    envelope: self(({ component }) => envelope(component)),
    downgradedFrom: orNull(downgradedFrom),
  }),
  fact => fact.envelope.componentId === fact.componentId,
);
const rejected = record({
  ...factBase,
  reasonCode,
  fallbackText,
  tier: orNull(componentTier),
  requestedComponent: orNull(oneLine(64)),
  placement: orNull(placement),
  downgrade: orNull(downgradeFailed),
});
export type UiComponentFact = Read<typeof shown>;
export type UiComponentRejectedFact = Read<typeof rejected>;

export const readUiDowngradeFrom = (value: unknown): Read<typeof downgradedFrom> | null =>
  downgradedFrom(value) ?? null;
export const readUiDowngradeFailed = (value: unknown): Read<typeof downgradeFailed> | null =>
  downgradeFailed(value) ?? null;
export const readUiComponentFactPayload = (payload: unknown): UiComponentFact | null => shown(payload) ?? null;
export const readUiComponentRejectedPayload = (payload: unknown): UiComponentRejectedFact | null =>
  rejected(payload) ?? null;

const KINDS = new Map<unknown, 'component' | 'rejected'>([
  [UI_COMPONENT_STEP_ID, 'component'],
  [UI_COMPONENT_REJECTED_STEP_ID, 'rejected'],
]);
const kindOf = (payload: unknown) => (isRecord(payload) ? KINDS.get(own(payload, 'stepId')) : undefined);

/** Whether an event shows a component or refuses one; null for any other event. */
export const uiComponentEventKind = (event: unknown): 'component' | 'rejected' | null =>
  isRecord(event) && event.type === PROGRESS_STEP_EVENT ? (kindOf(event.payload) ?? null) : null;

const payload: Reader<UiComponentFact | UiComponentRejectedFact> = value =>
  kindOf(value) === 'component' ? shown(value) : rejected(value);

const rules: EnvelopeRules = { keys: 'open', id: oneLine(512) };
export const durableEnvelope = (event: unknown) =>
  isRecord(event) && typeof event.type === 'string' ? readEnvelope(event, event.type, rules) : null;

/** The event just as Core sent it, when it reads: the pages read it again. */
export const parseAssistantRunUiComponentEvent = observation({
  stepIds: [UI_COMPONENT_STEP_ID, UI_COMPONENT_REJECTED_STEP_ID],
  payload,
  result: 'same',
  ...rules,
});

/** The component that this durable event commits or refuses; null for any other event. */
export const committedUiComponentId = (event: unknown): string | null => {
  if (uiComponentEventKind(event) === null) return null;
  const id = ((event as JsonRecord).payload as JsonRecord).componentId;
  return typeof id === 'string' ? id : null;
};

const COMMON_KEYS = ['componentId', 'ordinal', 'source', 'taskId', 'stepKey', 'attemptGeneration'];
const STATUSES = new Map<unknown, { stepId: string; keys: readonly string[] }>([
  ['rendered', { stepId: UI_COMPONENT_STEP_ID, keys: [...COMMON_KEYS, 'downgradedFrom', 'component'] }],
  [
    'rejected',
    {
      stepId: UI_COMPONENT_REJECTED_STEP_ID,
      keys: [...COMMON_KEYS, 'reasonCode', 'fallbackText', 'placement', 'downgrade'],
    },
  ],
]);

/** A component of a snapshot in the shape of the event that committed it. */
const snapshotEntry = to(
  record({
    eventId: oneLine(512),
    seq: int(0),
    payload: self(entry => {
      const kind = STATUSES.get(entry.status);
      if (!kind) return undefined;
      const held = kind.keys.filter(key => Object.hasOwn(entry, key)).map(key => [key, entry[key]]);
      const built: JsonRecord = { stepId: kind.stepId, status: 'completed', ...Object.fromEntries(held) };
      return payload(built) && built;
    }),
  }),
  entry => ({ ...entry, type: PROGRESS_STEP_EVENT }),
);
export type UiComponentSnapshotFact = Read<typeof snapshotEntry>;

export const readUiComponentSnapshotList = (value: unknown): UiComponentSnapshotFact[] | null =>
  Array.isArray(value)
    ? value
        .slice(0, MAX_SNAPSHOT_ENTRIES)
        .map(entry => snapshotEntry(entry))
        .filter(entry => entry !== undefined)
    : null;
