/** Takes in the rows of the Runner's ledger and hands each to the services that asked for its kind. */
import {
  RUNNER_EVENT_NOTIFICATION,
  RUNNER_EVENTS_REPLAYED_NOTIFICATION,
} from '../../../core-contracts/runner/eventLedger.ts';
import { isOpaqueRunnerId } from '../../../core-contracts/runner/forms.ts';
import { BoundedMap } from '../../../shared/boundedMap.ts';
import { type Cancel, type Clock, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { type EventCursorDeps, RunnerEventCursor } from './eventCursor.ts';
import type { RunnerConnection } from './runnerLink.ts';

export interface RunnerRow {
  kind: string;
  runId: string | null;
  commandId: string | null;
  /** Milliseconds since 1970; null when the row doesn't say. */
  occurredAt: number | null;
  payload: JsonRecord;
  /** What went to Core, and what only this computer hears. In a flat row both are the payload. */
  core: JsonRecord;
  local: JsonRecord;
  /** As it came. */
  row: JsonRecord;
}

export interface RowContext {
  connection: RunnerConnection;
  /** The row was handled long ago and comes again: it may be remembered, but nothing is opened, started or switched. */
  isHistory: boolean;
  /** Runs `work` now, or once all history is there. It has to look then whether there is still something to do. */
  afterHistory(work: () => void): void;
  /** Asks for something to be read anew, once however many rows ask. */
  refresh(kind: RefreshKind): void;
}

export type RefreshKind = 'health' | 'bindings';
export type RowHandler = (row: RunnerRow, context: RowContext) => void;
/** By kind; `agent.run.*` takes all that begin so. */
export type RowHandlers = Readonly<Record<string, RowHandler>>;

export interface EventIntakeDeps extends Pick<EventCursorDeps, 'ackEvery' | 'ackDelayMs'> {
  log: Pick<Log, 'info' | 'warn'>;
  refresh(kind: RefreshKind): unknown;
  clock?: Clock;
}

/** An older Runner doesn't say where its history ends. */
const QUIET_MS = 1_000;
const MAX_KNOWN_KINDS = 512;

export class RunnerEventIntake {
  readonly #deps: EventIntakeDeps;
  readonly #cursor: RunnerEventCursor;
  readonly #handlers: [kind: string, take: RowHandler][] = [];
  readonly #byKind = new BoundedMap<string, RowHandler[]>(MAX_KNOWN_KINDS);
  /** What arrived before it was known whether it is history. */
  #early: (() => void)[] | null = null;
  #afterHistory: (() => void)[] = [];
  #stopQuiet: Cancel | null = null;

  constructor(deps: EventIntakeDeps) {
    this.#deps = deps;
    this.#cursor = new RunnerEventCursor({
      ...deps,
      flush: kinds => Promise.all([...kinds].map(kind => deps.refresh(kind as RefreshKind))),
    });
  }

  on(handlers: RowHandlers): void {
    this.#handlers.push(...Object.entries(handlers));
    this.#byKind.clear();
  }

  async subscribe(connection: RunnerConnection, timeoutMs: number): Promise<void> {
    this.#forgetWaiting();
    const early: (() => void)[] = [];
    this.#early = early;
    await this.#cursor.subscribe(connection.rpc, timeoutMs);
    if (this.#early !== early) return;
    this.#early = null;
    for (const take of early) take();
    this.#settleHistory();
  }

  /** False for a notification that is none of these. */
  take(connection: RunnerConnection, method: string, params: unknown): boolean {
    if (method !== RUNNER_EVENT_NOTIFICATION && method !== RUNNER_EVENTS_REPLAYED_NOTIFICATION) return false;
    const take = () => {
      if (method === RUNNER_EVENT_NOTIFICATION) this.#takeRow(connection, params);
      else this.#cursor.onReplayed(connection.rpc, params);
      this.#settleHistory();
    };
    if (this.#early) this.#early.push(take);
    else take();
    return true;
  }

  detach(connection?: RunnerConnection): void {
    this.#cursor.detach(connection?.rpc);
    this.#forgetWaiting();
  }

  #takeRow(connection: RunnerConnection, params: unknown) {
    if (!isRecord(params)) return;
    const row = readRow(params);
    if (row) {
      const isHistory = this.#isHistory(connection, row);
      const context: RowContext = {
        connection,
        isHistory,
        afterHistory: work => void (isHistory ? this.#afterHistory.push(work) : work()),
        refresh: kind => this.#refresh(connection, kind),
      };
      for (const take of this.#handlersOf(row.kind)) {
        try {
          take(row, context);
        } catch (error) {
          this.#deps.log.warn(`A Local Runner event of kind ${row.kind} could not be handled.`, error);
        }
      }
    }
    this.#cursor.onEvent(connection.rpc, params);
  }

  #isHistory({ connectedAt }: RunnerConnection, { occurredAt }: RunnerRow): boolean {
    const stream = this.#cursor.state();
    if (!stream?.fromStart) return false;
    return occurredAt === null ? stream.replaying : occurredAt < connectedAt;
  }

  #refresh({ rpc }: RunnerConnection, kind: RefreshKind) {
    if (!this.#cursor.owe(rpc, kind)) void this.#deps.refresh(kind);
  }

  #handlersOf(kind: string): RowHandler[] {
    let found = this.#byKind.get(kind);
    if (!found) {
      const isFor = (wanted: string) => (wanted.endsWith('*') ? kind.startsWith(wanted.slice(0, -1)) : wanted === kind);
      found = this.#handlers.filter(([wanted]) => isFor(wanted)).map(([, take]) => take);
      this.#byKind.set(kind, found);
    }
    return found;
  }

  #settleHistory() {
    if (this.#afterHistory.length === 0) return;
    const { clock = systemClock } = this.#deps;
    this.#stopQuiet?.();
    const stream = this.#cursor.state();
    if (stream?.mode === 'cursor' && stream.replaying) return;
    this.#stopQuiet = clock.after(stream?.mode === 'legacy' ? QUIET_MS : 0, () => {
      const waiting = this.#afterHistory;
      this.#afterHistory = [];
      for (const work of waiting) work();
    });
  }

  #forgetWaiting() {
    this.#early = null;
    this.#afterHistory = [];
    this.#stopQuiet?.();
    this.#stopQuiet = null;
  }
}

function readRow(row: JsonRecord): RunnerRow | null {
  const { kind, runId, commandId, occurredAt, payload } = row;
  if (typeof kind !== 'string') return null;
  const told = isRecord(payload) ? payload : {};
  const [core, local] = [own(told, 'core'), own(told, 'local')];
  const at = typeof occurredAt === 'string' ? Date.parse(occurredAt) : Number(occurredAt ?? Number.NaN);
  return {
    kind,
    runId: isOpaqueRunnerId(runId) ? runId : null,
    commandId: isOpaqueRunnerId(commandId) ? commandId : null,
    occurredAt: Number.isFinite(at) ? at : null,
    payload: told,
    core: isRecord(core) ? core : told,
    local: isRecord(local) ? local : told,
    row,
  };
}
