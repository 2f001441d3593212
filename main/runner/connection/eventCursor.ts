/**
 * How far this process has read the Runner's ledger. A new connection goes on there instead of hearing everything again.
 * An older Runner knows no cursors: its rows are taken as they come.
 */
import {
  RUNNER_EVENTS_ACK_DELAY_MS,
  RUNNER_EVENTS_ACK_EVERY,
  RUNNER_EVENTS_CONSUMER,
  RUNNER_EVENTS_CURSOR_MODE,
  RUNNER_EVENTS_CURSOR_UNKNOWN_CODE,
  RUNNER_EVENTS_CURSOR_UNKNOWN_REASONS,
} from '../../../core-contracts/runner/eventLedger.ts';
import { type Cancel, type Clock, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, or, orNull, own } from '../../../shared/reading/read.ts';
import { count, like, object, oneOf } from '../../../shared/reading/values.ts';
import { codeOfFailure } from './hostError.ts';
import type { LocalRunnerRpcClient } from './rpcClient.ts';

type Rpc = Pick<LocalRunnerRpcClient, 'request' | 'closed'>;

export interface HeldCursor {
  ledgerId: string;
  seq: number;
}

interface Stream {
  rpc: Rpc;
  /** `pending` until the Runner's answer was read. */
  mode: 'pending' | 'cursor' | 'legacy';
  replaying: boolean;
  /** The whole ledger comes again, also what was handled long ago. */
  fromStart: boolean;
  ledgerId: string | null;
  fromCursor: number;
  headSeq: number;
  maxSeq: number;
  ackedSeq: number;
  acking: boolean;
  acksSupported: boolean;
  stopAckTimer: Cancel | null;
  owed: Set<string>;
  rows: number;
}

export interface EventCursorDeps {
  log: Pick<Log, 'info' | 'warn'>;
  /** What rows of the replay asked to be read anew, each once. */
  flush(kinds: ReadonlySet<string>): unknown;
  ackEvery?: number;
  ackDelayMs?: number;
  clock?: Clock;
}

const sequence = orNull(count);
const sequenceOrZero = or(count, 0);
const readLedgerId = orNull(like(/^runner_ledger_[0-9a-f]{8,64}$/));
const readReason = or(oneOf(RUNNER_EVENTS_CURSOR_UNKNOWN_REASONS), 'unknown');
const UNSUPPORTED = new Set(['runner_method_unsupported', 'rpc_method_not_found']);

export function runnerEventsSubscribeParams(held: HeldCursor | null, fallback = false) {
  // An older Runner looks at `afterSeq` alone.
  const params = { consumer: RUNNER_EVENTS_CONSUMER, afterSeq: 0, resume: true };
  if (fallback) return { ...params, fromCursor: 0 };
  return held ? { ...params, fromCursor: held.seq, ledgerId: held.ledgerId } : params;
}

export const runnerEventsAckParams = (cursor: number) => ({ consumer: RUNNER_EVENTS_CONSUMER, cursor });

function unknownCursorReason(error: unknown): string | null {
  if (codeOfFailure(error, '') !== RUNNER_EVENTS_CURSOR_UNKNOWN_CODE) return null;
  const data = isRecord(error) ? error['data'] : null;
  const details = isRecord(data) ? own(data, 'details') : null;
  return readReason(isRecord(details) ? own(details, 'reason') : null);
}

export class RunnerEventCursor {
  readonly #deps: EventCursorDeps;
  #held: HeldCursor | null = null;
  #stream: Stream | null = null;

  constructor(deps: EventCursorDeps) {
    this.#deps = deps;
  }

  heldCursor(): HeldCursor | null {
    return this.#held && { ...this.#held };
  }

  state() {
    if (!this.#stream) return null;
    const { mode, replaying, fromStart, ackedSeq, maxSeq, rows } = this.#stream;
    return { mode, replaying, fromStart, ackedSeq, maxSeq, rows };
  }

  /** Never fails. */
  async subscribe(rpc: Rpc, timeoutMs: number): Promise<void> {
    this.detach();
    // There before the request goes out: rows may arrive before its answer.
    const stream = newStream(rpc);
    this.#stream = stream;
    const ask = (fallback: boolean) =>
      rpc.request('events.subscribe', runnerEventsSubscribeParams(this.#held, fallback), { timeoutMs });
    let answer: unknown;
    try {
      answer = await ask(false);
    } catch (error) {
      const reason = unknownCursorReason(error);
      if (reason === null || !this.#isCurrent(stream)) return this.#settleLegacy(stream);
      this.#deps.log.warn(`Local Runner event cursor not usable (${reason}); replaying the whole event log once.`);
      this.#held = null;
      Object.assign(stream, { maxSeq: 0, rows: 0, fromStart: true });
      try {
        answer = await ask(true);
      } catch {
        return this.#settleLegacy(stream);
      }
    }
    if (!this.#isCurrent(stream)) return;
    const told = object(answer);
    const cursor = told && own(told, 'mode') === RUNNER_EVENTS_CURSOR_MODE ? object(own(told, 'cursor')) : undefined;
    if (!cursor || !this.#takeCursor(stream, cursor)) return this.#settleLegacy(stream);
    if (stream.replaying && stream.maxSeq > stream.headSeq) this.#endReplay(stream);
    else this.#scheduleAck(stream);
  }

  /** After a row was handled. */
  onEvent(rpc: Rpc, row: { sequence?: unknown }): void {
    const stream = this.#streamOf(rpc);
    if (!stream) return;
    stream.rows++;
    const seq = sequence(row.sequence);
    if (seq === null) return;
    stream.maxSeq = Math.max(stream.maxSeq, seq);
    if (stream.mode !== 'cursor') return;
    // The marker may be lost; a row from after the subscription says the same.
    if (stream.replaying && seq > stream.headSeq) this.#endReplay(stream);
    else this.#scheduleAck(stream);
  }

  onReplayed(rpc: Rpc, params: unknown): void {
    const stream = this.#streamOf(rpc);
    const marker = object(params) ?? {};
    if (!stream || (stream.mode === 'pending' && !this.#takeCursor(stream, marker))) return;
    if (stream.mode === 'cursor' && stream.replaying) this.#endReplay(stream, marker);
  }

  /** While history arrives, what its rows ask to be read anew waits for its end. */
  deferring(rpc: Rpc): boolean {
    return this.#streamOf(rpc)?.replaying === true;
  }

  /** False when the caller has to read it now. */
  owe(rpc: Rpc, kind: string): boolean {
    if (!this.deferring(rpc)) return false;
    this.#stream?.owed.add(kind);
    return true;
  }

  /** The held cursor stays for the next connection. */
  detach(rpc?: Rpc): void {
    if (rpc && !this.#streamOf(rpc)) return;
    this.#stream?.stopAckTimer?.();
    this.#stream = null;
  }

  #isCurrent(stream: Stream) {
    return this.#stream === stream;
  }

  #streamOf(rpc: Rpc) {
    return this.#stream?.rpc === rpc ? this.#stream : null;
  }

  #takeCursor(stream: Stream, told: Record<string, unknown>): boolean {
    const ledgerId = readLedgerId(own(told, 'ledgerId'));
    if (!ledgerId) return false;
    const fromCursor = sequenceOrZero(own(told, 'fromCursor'));
    const headSeq = sequenceOrZero(own(told, 'headSeq'));
    Object.assign(stream, { mode: 'cursor', ledgerId, fromCursor, headSeq, ackedSeq: fromCursor });
    if (this.#held?.ledgerId !== ledgerId) this.#held = { ledgerId, seq: fromCursor };
    return true;
  }

  #settleLegacy(stream: Stream) {
    if (!this.#isCurrent(stream)) return;
    Object.assign(stream, { mode: 'legacy', acksSupported: false, fromStart: true });
    if (!stream.replaying) return;
    stream.replaying = false;
    this.#flushOwed(stream);
  }

  #endReplay(stream: Stream, marker: Record<string, unknown> = {}) {
    stream.replaying = false;
    const replayed = sequence(own(marker, 'replayed')) ?? stream.rows;
    const carried = sequenceOrZero(own(marker, 'carried'));
    this.#deps.log.info(
      `Local Runner events resumed from cursor ${stream.fromCursor} (head ${stream.headSeq}; ${replayed} replayed, ${carried} open approvals carried).`,
    );
    this.#flushOwed(stream);
    void this.#ackNow(stream);
  }

  #flushOwed(stream: Stream) {
    if (stream.owed.size === 0) return;
    const kinds = stream.owed;
    stream.owed = new Set();
    void Promise.resolve()
      .then(() => this.#deps.flush(kinds))
      .catch(() => {});
  }

  #scheduleAck(stream: Stream) {
    const {
      ackEvery = RUNNER_EVENTS_ACK_EVERY,
      ackDelayMs = RUNNER_EVENTS_ACK_DELAY_MS,
      clock = systemClock,
    } = this.#deps;
    const handled = stream.maxSeq - stream.ackedSeq;
    if (!stream.acksSupported || handled <= 0) return;
    if (handled >= ackEvery) void this.#ackNow(stream);
    else {
      stream.stopAckTimer ??= clock.after(ackDelayMs, () => {
        stream.stopAckTimer = null;
        void this.#ackNow(stream);
      });
    }
  }

  async #ackNow(stream: Stream): Promise<void> {
    stream.stopAckTimer?.();
    stream.stopAckTimer = null;
    const isUseless = !stream.acksSupported || stream.acking || stream.rpc.closed || stream.maxSeq <= stream.ackedSeq;
    if (stream.mode !== 'cursor' || isUseless || !this.#isCurrent(stream)) return;
    const cursor = stream.maxSeq;
    stream.acking = true;
    try {
      const answer = object(await stream.rpc.request('events.ack', runnerEventsAckParams(cursor))) ?? {};
      stream.ackedSeq = sequence(own(answer, 'cursor')) ?? sequence(own(answer, 'ackedSeq')) ?? cursor;
      if (this.#isCurrent(stream) && stream.ledgerId) this.#held = { ledgerId: stream.ledgerId, seq: stream.ackedSeq };
    } catch (error) {
      this.#ackFailed(stream, cursor, error);
      return;
    } finally {
      stream.acking = false;
    }
    if (this.#isCurrent(stream)) this.#scheduleAck(stream);
  }

  #ackFailed(stream: Stream, cursor: number, error: unknown) {
    if (UNSUPPORTED.has(codeOfFailure(error, ''))) stream.acksSupported = false;
    const reason = unknownCursorReason(error);
    if (reason === null) return;
    stream.acksSupported = false;
    if (!this.#isCurrent(stream)) return;
    this.#held = null;
    this.#deps.log.warn(
      `Local Runner refused the event cursor ${cursor} (${reason}); the next connection replays from the Runner's cursor.`,
    );
  }
}

const newStream = (rpc: Rpc): Stream => ({
  rpc,
  mode: 'pending',
  replaying: true,
  fromStart: false,
  ledgerId: null,
  fromCursor: 0,
  headSeq: 0,
  maxSeq: 0,
  ackedSeq: 0,
  acking: false,
  acksSupported: true,
  stopAckTimer: null,
  owed: new Set(),
  rows: 0,
});
