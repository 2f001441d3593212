/** The record by which a surface states that it stopped a run, and whether that run may be started again. */
import { recordOf, vocabulary } from '../../../shared/reading/loose.ts';
import { asSent, isRecord, type JsonRecord, or, type Read, record } from '../../../shared/reading/read.ts';
import { bool, is, object, oneOf, text } from '../../../shared/reading/values.ts';

// assumed
export const SURFACE_CANCEL_RECEIPT_TYPE = 'surface.cancel_receipt.v1';
export const SURFACE_CANCEL_TERMINAL_KINDS = Object.freeze(['cancelled', 'stopped'] as const);
export const SURFACE_CANCEL_REASON_CODES = Object.freeze([
  'user_requested',
  'surface_closed',
  'superseded',
  'timeout',
  'connection_lost',
  'policy_blocked',
  'side_effects_committed',
  'unknown',
] as const);
export const SURFACE_CANCEL_REASON_SOURCES = Object.freeze([
  'user',
  'surface',
  'runtime',
  'policy',
  'unknown',
] as const);
export const SAFE_TO_RETRY_REASON_CODES: ReadonlySet<string> = new Set([
  'user_requested',
  'surface_closed',
  'superseded',
  'timeout',
  'connection_lost',
]);
export const FORBIDDEN_RETRY_REASON_CODES: ReadonlySet<string> = new Set(['policy_blocked', 'side_effects_committed']);

export const SURFACE_CANCEL_RECEIPT_FIELDS = Object.freeze([
  'type',
  'terminalKind',
  'runId',
  'requestId',
  'sessionId',
  'reasonCode',
  'reasonSource',
  'requestedAt',
  'finalizedAt',
  'lastObservedExecutionState',
  'safeToRetry',
  'resumeCursor',
  'metadata',
] as const);

const among = <const V extends string>(values: readonly V[]) =>
  vocabulary(Object.fromEntries(values.map(value => [value, ''])) as Record<V, string>);
const terminalKind = or(among(SURFACE_CANCEL_TERMINAL_KINDS), 'cancelled');
const reasonCode = or(among(SURFACE_CANCEL_REASON_CODES), 'unknown');
const reasonSource = or(among(SURFACE_CANCEL_REASON_SOURCES), 'unknown');

/** Whether a run that ended for this reason may be started again without harm. */
export function deriveSafeToRetry(reason: unknown, options: { terminalKind?: unknown } = {}): boolean {
  const code = reasonCode(reason);
  if (FORBIDDEN_RETRY_REASON_CODES.has(code)) return false;
  return terminalKind(options.terminalKind) === 'stopped' || SAFE_TO_RETRY_REASON_CODES.has(code);
}

const asText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';

export function buildSurfaceCancelReceipt(sent: Readonly<Record<string, unknown>> = {}) {
  const args: JsonRecord = recordOf(sent);
  const code = reasonCode(args['reasonCode']);
  const kind = terminalKind(args['terminalKind']);
  const { metadata, safeToRetry } = args;
  return {
    type: SURFACE_CANCEL_RECEIPT_TYPE,
    terminalKind: kind,
    runId: asText(args['runId']),
    requestId: asText(args['requestId']),
    sessionId: asText(args['sessionId']),
    reasonCode: code,
    reasonSource: reasonSource(args['reasonSource']),
    requestedAt: asText(args['requestedAt']),
    finalizedAt: asText(args['finalizedAt']),
    lastObservedExecutionState: asText(args['lastObservedExecutionState']),
    safeToRetry: safeToRetry === undefined ? deriveSafeToRetry(code, { terminalKind: kind }) : Boolean(safeToRetry),
    resumeCursor: asText(args['resumeCursor']),
    metadata: {
      source: 'vesk_runtime.surface_cancel_receipt',
      contractVersion: '1',
      ...(isRecord(metadata) ? metadata : {}),
    } as JsonRecord,
  };
}

const free = text(undefined, 0);
export const SurfaceCancelReceiptV1 = asSent(
  record({
    type: is(SURFACE_CANCEL_RECEIPT_TYPE),
    terminalKind: oneOf(SURFACE_CANCEL_TERMINAL_KINDS),
    runId: free,
    requestId: free,
    sessionId: free,
    reasonCode: free,
    reasonSource: free,
    safeToRetry: bool,
    metadata: object,
  }),
);
export type SurfaceCancelReceiptV1 = Read<typeof SurfaceCancelReceiptV1>;
