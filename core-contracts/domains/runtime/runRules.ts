/**
 * What Core's runtime answers about a run, and when such an answer agrees with itself. The members that the rules need
 * are required, and the others pass.
 */
import { canonicalJson } from '../../../shared/canonicalJson.ts';
import {
  asSent,
  list,
  optional,
  type Read,
  type Reader,
  type Report,
  record,
  rules,
} from '../../../shared/reading/read.ts';
import { any, bool, code, count, int, text } from '../../../shared/reading/values.ts';
import { SurfaceCancelReceiptV1 } from './surfaceCancelReceipt.ts';

const id = text();
const status = code(120);

export const RuntimeRunV1 = asSent(record({ runId: id, requestId: id, sessionId: id, status }));
export type RuntimeRunV1 = Read<typeof RuntimeRunV1>;

/** How a run ended, with the kind of its last event. A run that has ended never goes on. */
const TERMINAL = new Map([
  ['completed', 'run_completed'],
  ['failed', 'run_failed'],
  ['cancelled', 'run_stopped'],
  ['stopped', 'run_stopped'],
]);
const TERMINAL_KINDS = new Set(TERMINAL.values());
const isTerminal = (status: string) => TERMINAL.has(status);

export const RuntimeEventV1 = rules(
  asSent(
    record({
      eventId: id,
      runId: id,
      sequence: int(),
      status,
      eventType: id,
      durableEvent: asSent(
        record({ kind: code(120), requestId: text(undefined, 0), idempotencyKey: text(undefined, 0) }),
      ),
      payload: any,
    }),
  ),
  ({ status, durableEvent }, report) => {
    const { kind } = durableEvent;
    if (isTerminal(status) ? TERMINAL.get(status) !== kind : TERMINAL_KINDS.has(kind)) {
      report('Runtime terminal status and durable event kind must agree.', 'durableEvent', 'kind');
    }
  },
);
export type RuntimeEventV1 = Read<typeof RuntimeEventV1>;

const isFirstEvent = (event: RuntimeEventV1 | undefined, run: RuntimeRunV1) =>
  run.status === 'queued' &&
  event?.runId === run.runId &&
  event.sequence === 1 &&
  event.status === 'queued' &&
  event.eventType === 'run.created' &&
  event.durableEvent.kind === 'run_started' &&
  event.durableEvent.requestId === run.requestId &&
  event.durableEvent.idempotencyKey !== '';

export const RuntimeCreateResponseV1 = rules(
  asSent(
    record({
      run: RuntimeRunV1,
      receipt: asSent(record({ runId: id, status, idempotentReplay: bool })),
      event: optional(RuntimeEventV1),
    }),
  ),
  ({ run, receipt, event }, report) => {
    if (run.runId !== receipt.runId || run.status !== receipt.status) {
      report('Runtime create receipt must identify the returned current run.', 'receipt');
    }
    if (receipt.idempotentReplay) {
      if (event) report('Runtime create replay must not claim a new durable event.', 'event');
    } else if (!isFirstEvent(event, run)) {
      report('First Runtime create must return the matching queued run_started event.', 'event');
    }
  },
);

function checkTimeline(events: readonly RuntimeEventV1[], report: Report): void {
  const seen = new Set<string>();
  let sequence = 0;
  let hasEnded = false;
  events.forEach((event, at) => {
    if (event.runId !== events[0]!.runId) report('Runtime event timeline must contain exactly one run.', at, 'runId');
    if (seen.has(event.eventId)) report('Runtime event timeline eventId values must be unique.', at, 'eventId');
    if (event.sequence <= sequence) {
      report('Runtime event timeline sequence must be strictly increasing.', at, 'sequence');
    }
    if (hasEnded) report('Runtime terminal events are irreversible and must be last.', at);
    seen.add(event.eventId);
    sequence = event.sequence;
    hasEnded = isTerminal(event.status);
  });
}

export const RuntimeEventTimelineV1: Reader<RuntimeEventV1[]> = rules(list(RuntimeEventV1), checkTimeline);

/** A run that has ended, told again. */
export const RuntimeTerminalReplayV1 = rules(
  asSent(
    record({
      run: RuntimeRunV1,
      replay: asSent(record({ status, eventCount: count, artifactCount: count })),
      events: list(RuntimeEventV1),
      artifacts: list(asSent(record({ runId: id }))),
    }),
  ),
  ({ run, replay, events, artifacts }, report) => {
    if (!isTerminal(run.status) || replay.status !== run.status) {
      report('Runtime replay status must match the terminal run.', 'replay', 'status');
    }
    if (replay.eventCount !== events.length) {
      report('Runtime replay eventCount must match events.', 'replay', 'eventCount');
    }
    if (replay.artifactCount !== artifacts.length) {
      report('Runtime replay artifactCount must match artifacts.', 'replay', 'artifactCount');
    }
    const last = events.at(-1)?.status;
    if (last === undefined || !isTerminal(last) || last !== run.status) {
      report('Runtime terminal replay must end with the matching terminal event.', 'events');
    }
    events.forEach(({ runId }, at) => {
      if (runId !== run.runId) report('Runtime replay event belongs to another run.', 'events', at, 'runId');
    });
    artifacts.forEach(({ runId }, at) => {
      if (runId !== run.runId) report('Runtime replay artifact belongs to another run.', 'artifacts', at, 'runId');
    });
  },
);

export const runtimeCancelEventPayloadV1 = asSent(record({ receipt: SurfaceCancelReceiptV1 }));

export const RuntimeCancelResponseV1 = rules(
  asSent(record({ run: RuntimeRunV1, receipt: SurfaceCancelReceiptV1, event: RuntimeEventV1 })),
  ({ run, receipt, event }, report) => {
    const payload = runtimeCancelEventPayloadV1(event.payload);
    if (!payload) {
      report('Runtime cancel event payload is not canonical.', 'event', 'payload');
      return;
    }
    const expected = receipt.terminalKind === 'stopped' ? 'stopped' : 'cancelled';
    const agrees =
      run.status === expected &&
      event.status === expected &&
      event.durableEvent.kind === 'run_stopped' &&
      event.eventType === 'surface.cancel_receipt';
    if (!agrees) report('Runtime cancel terminal facts must agree.', 'run', 'status');
    const isSame =
      event.runId === run.runId &&
      receipt.runId === run.runId &&
      receipt.requestId === run.requestId &&
      receipt.sessionId === run.sessionId &&
      canonicalJson(payload.receipt) === canonicalJson(receipt);
    if (!isSame) report('Runtime cancel receipt identity must match its run and event.', 'receipt');
  },
);
