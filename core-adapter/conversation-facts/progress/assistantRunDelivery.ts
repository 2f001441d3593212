/** What a run delivered, and the clocks that say when it was last heard of. */
import {
  ASSISTANT_RUN_ACTIVITY_CLOCK_KEYS,
  ASSISTANT_RUN_DELIVERY_CHECK_STATES,
  ASSISTANT_RUN_DELIVERY_DELIVERABLE_KINDS,
  ASSISTANT_RUN_DELIVERY_EXECUTION,
  ASSISTANT_RUN_DELIVERY_LIMITS,
  DELIVERABLE_REF,
  UNRESOLVED_CODE,
} from '../../../core-contracts/conversation-facts/delivery.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import { orNull, type Read, record, where } from '../../../shared/reading/read.ts';
import { canonical, count, is, like, object, oneOf, text } from '../../../shared/reading/values.ts';
import { fullTime, items, tolerant } from '../../fact-forms/forms.ts';

export {
  ASSISTANT_RUN_ACTIVITY_CLOCK_KEYS,
  ASSISTANT_RUN_DELIVERY_CHECK_STATES,
  ASSISTANT_RUN_DELIVERY_DELIVERABLE_KINDS,
  ASSISTANT_RUN_DELIVERY_EXECUTION,
  ASSISTANT_RUN_DELIVERY_LIMITS,
};
export const ASSISTANT_RUN_ACTIVITY_FRAME_TYPE = RUN_FRAME_TYPES.activity;

const limits = ASSISTANT_RUN_DELIVERY_LIMITS;
const words = text(limits.text);

const delivery = record({
  execution: oneOf(ASSISTANT_RUN_DELIVERY_EXECUTION),
  deliverables: items(
    record({
      kind: oneOf(ASSISTANT_RUN_DELIVERY_DELIVERABLE_KINDS),
      ref: like(DELIVERABLE_REF, limits.ref),
      label: orNull(words),
    }),
    { keep: limits.deliverables },
  ),
  verification: items(
    record({
      check: words,
      scope: orNull(text(limits.scope)),
      state: oneOf(ASSISTANT_RUN_DELIVERY_CHECK_STATES),
      receiptRef: orNull(text(limits.ref)),
    }),
    { keep: limits.checks },
  ),
  unresolved: items(record({ code: like(UNRESOLVED_CODE), text: record({ zh: words, en: words }) }), {
    keep: limits.unresolved,
  }),
});
export type AssistantRunDeliveryFacts = Read<typeof delivery>;
export const readAssistantRunDeliveryFacts = tolerant(delivery);

const clock = orNull(fullTime);
const clocks = record({ lastContactAt: clock, lastModelOutputAt: clock, lastMeaningfulProgressAt: clock });
const hasClock = where(object, sent => ASSISTANT_RUN_ACTIVITY_CLOCK_KEYS.some(key => Object.hasOwn(sent, key)));
export type AssistantRunActivityClocks = Readonly<Read<typeof clocks>>;
/** A record without any of the clocks says nothing, and not that all of them stand still. */
const activity = (value: unknown) => (hasClock(value) ? clocks(value) : undefined);
export const readAssistantRunActivityClocks = tolerant(activity);

const frame = record({
  type: is(ASSISTANT_RUN_ACTIVITY_FRAME_TYPE),
  runId: canonical(512),
  activity,
  afterSeq: count,
});
export type AssistantRunActivityFrame = Read<typeof frame>;
export const readAssistantRunActivityFrame = tolerant(frame);
