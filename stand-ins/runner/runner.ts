/** What every subject of the stand-in Runner is given, and what it gives: a table of methods. */
import type { RunnerEventRow } from '../../core-contracts/runner/eventLedger.ts';
import type { RunnerConnectionCapability, RunnerKeyLine } from '../../core-contracts/runner/protocol.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import type { Switches } from './switches.ts';

/** Answers a request of the host. What it returns is the result; it refuses by throwing a `Refusal`. */
export type RunnerMethod = (params: JsonRecord, call: RunnerCall) => unknown;
export type RunnerMethods = Readonly<Record<string, RunnerMethod>>;

export interface Connection {
  notify(method: string, params: JsonRecord): void;
  ask(method: string, params: JsonRecord, timeoutMs?: number): Promise<unknown>;
  /** Null before the hello. */
  capability: RunnerConnectionCapability | null;
  /** The key under which the host signs what a person confirmed in a system box. */
  nativeConfirmationKey: string | null;
  /** It signs for the Runner, and sends its requests to Core. */
  isSigner: boolean;
}

export interface RunnerCall {
  connection: Connection;
  /** Runs once the answer has been written. */
  afterwards(work: () => void): void;
}

export interface ReportedRow {
  kind: string;
  payload: unknown;
  runId?: string | null;
  commandId?: string | null;
}

export interface Runner {
  /** Absolute, and private to the user. */
  dataFolder: string;
  /** Core's key for approvals from elsewhere, when it was handed over at the start. */
  coreApprovalKey: NonNullable<RunnerKeyLine['coreApprovalKey']> | null;
  /** Read anew at each use: tests change them while the Runner runs. */
  switches(): Switches;
  /** A value in a JSON file of its own. It outlives this process. */
  kept<Value>(name: string, initial: Value): { get(): Value; set(value: Value): void };
  /** Writes a row into the ledger and sends it to whoever follows. */
  report(row: ReportedRow): RunnerEventRow;
  /** Rows that still wait for the person are sent again to each new connection. */
  carry(open: () => readonly RunnerEventRow[]): void;
  /** Asks the host. It rejects with the host's code while none is attached or when the host refuses. */
  ask(method: string, params: JsonRecord, timeoutMs?: number): Promise<unknown>;
  /** Feature names for the hello. */
  announce(...features: string[]): void;
  /** Work that may end before the Runner does. */
  beforeEnd(work: () => unknown): void;
}

/** `export const folderMethods: Subject = runner => ({ 'binding.list': () => … })`, and a line in `subjects.ts`. */
export type Subject = (runner: Runner) => RunnerMethods;

/** The host sees the code, and the details if there are any. */
export class Refusal extends Error {
  readonly code: string;
  readonly details: JsonRecord | undefined;
  constructor(code: string, details?: JsonRecord) {
    super(code);
    this.code = code;
    this.details = details;
  }
}
