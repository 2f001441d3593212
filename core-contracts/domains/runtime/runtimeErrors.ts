/** Failures of Core, its gateway and its runtime, in one form that is safe to show and to log. */
import {
  amountOf,
  compact,
  firstGiven,
  firstUsable,
  isFilled,
  type Member,
  recordOf,
  vocabulary,
  words,
} from '../../../shared/reading/loose.ts';
import { members, metadata } from '../../../shared/reading/members.ts';
import { isRecord, type JsonRecord, or, own } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import { liveTruth } from '../../truths.ts';
import { normalizeRequestRoutingTarget } from './routingTargets.ts';

const RUNTIME_ERROR_SCHEMA_VERSION = '1'; // assumed
const MESSAGE_MAX = 280;

const retryability = vocabulary({
  retryable: 'retry can_retry transient',
  not_retryable: 'non_retryable no_retry terminal',
  user_action_required:
    'needs_user login_required permission_required captcha_required approval_required confirmation_required',
  unknown: '',
});
export type RuntimeRetryability = NonNullable<ReturnType<typeof retryability>>;

export const normalizeRuntimeErrorCategory = or(
  vocabulary({
    auth: 'authentication',
    billing: 'credits payment',
    permission: 'permissions forbidden',
    provider: 'model_provider',
    runtime: 'durable_runtime',
    gateway: '',
    request: 'validation',
    artifact: 'preview',
    tool: 'tool_call',
  }),
  'unknown',
);

const isRetryable = firstUsable(['retryable'], liveTruth);
const innerRetryability = firstGiven('retryability retry_ability status reason');

/** Whether it helps to try again; the flag speaks where the word is not known. */
export function normalizeRuntimeRetryability(value: unknown, retryable?: boolean): RuntimeRetryability {
  let told = value;
  let flag = retryable;
  // A record may hold its word some records deep; one that holds itself ends the search.
  for (const seen = new Set(); isFilled(told) && !seen.has(told); ) {
    seen.add(told);
    flag = isRetryable(told) ?? flag;
    told = innerRetryability(told);
  }
  return retryability(told) ?? (flag === undefined ? 'unknown' : flag ? 'retryable' : 'not_retryable');
}

/** A line of a stack or of a program's output. */
const INNARDS = /^(?:traceback|file\s+"[^"]*",\s+line\s+\d|at\s+\S|stack:|stderr:|stdout:)/i;

/** The first line that explains something, or all of it on one line when none does. */
export function sanitizeRuntimeErrorMessage(value: unknown): string | undefined {
  const text = words(value) ?? '';
  const lines = text.split(/\r?\n/).map(line => line.trim());
  const told = lines.find(line => line !== '' && !INNARDS.test(line)) ?? text;
  return cut(told.replace(/\s+/g, ' ').trim(), MESSAGE_MAX) || undefined;
}

const code = firstUsable('code errorCode', words);
const statusIn = amountOf('status statusCode httpStatus');
const outerStatus = amountOf('status statusCode');
const retryableIn = firstUsable('retryable canRetry', liveTruth);
const modelInvoked = firstUsable('modelInvoked', liveTruth);
const toolInvoked = firstUsable('toolInvoked', liveTruth);
const retryabilityIn = firstGiven('retryability retry_ability');
const routeIn = firstGiven('route');

const statusCode = amountOf('statusCode httpStatus');
const category = firstUsable('category', words);
const isGiven = (record: JsonRecord, key: string) => own(record, key) !== undefined && own(record, key) !== null;

/** Whether a record tells of an error at all. A bare status does not: everything has one. */
const tellsOfError = (record: JsonRecord) =>
  code(record) !== undefined ||
  category(record) !== undefined ||
  isGiven(record, 'error') ||
  isGiven(record, 'detail') ||
  statusCode(record) !== undefined;

const facts = members({
  source: 'source',
  sessionHash: 'sessionHash',
  requestIdHash: 'requestIdHash',
  runIdHash: 'runIdHash',
  artifactIdHash: 'artifactIdHash',
  operation: 'operation',
  metadata,
});

const explicitEnvelope = firstGiven('errorEnvelope');

/** Absent when the record tells of no error. It carries hashes and a short message, never what it was made from. */
export function normalizeRuntimeErrorEnvelope(value: unknown) {
  const input = recordOf(value);
  const explicit = explicitEnvelope(input);
  if (!explicit && !tellsOfError(input)) return undefined;
  const envelope = recordOf(explicit ?? input);
  if (!isFilled(envelope)) return undefined;
  const either = <T>(of: Member<T>): T => of(envelope) ?? of(input);

  const status = Math.trunc(statusIn(envelope) ?? outerStatus(input) ?? 500);
  const retryable = either(retryableIn) ?? false;
  const sentences = [own(envelope, 'message'), own(input, 'message'), own(input, 'error'), own(input, 'detail')];
  const message = [...sentences, own(envelope, 'reason')].find(one => one !== undefined && one !== null);
  const route = normalizeRequestRoutingTarget(either(routeIn));
  const { source, metadata, ...hashes } = facts(envelope);
  return compact({
    type: 'runtime.error_envelope' as const,
    schemaVersion: RUNTIME_ERROR_SCHEMA_VERSION,
    code: identifierOf(either(code) ?? `runtime_error_${status || 500}`),
    category: normalizeRuntimeErrorCategory(own(envelope, 'category') ?? own(input, 'category')),
    status: Math.min(599, Math.max(100, status)),
    message: isRecord(message) ? undefined : sanitizeRuntimeErrorMessage(message),
    retryable,
    retryability: normalizeRuntimeRetryability(either(retryabilityIn), retryable),
    source,
    route: route === 'unknown' ? undefined : route,
    ...hashes,
    modelInvoked: either(modelInvoked),
    toolInvoked: either(toolInvoked),
    rawErrorIncluded: false as const,
    stackTraceIncluded: false as const,
    tracebackIncluded: false as const,
    rawPromptIncluded: false as const,
    rawContentIncluded: false as const,
    productScoped: false as const,
    metadata,
    raw: {},
  });
}

const identifierOf = (text: string) => cut(text.toLowerCase().replace(/[^a-z0-9_.:-]+/g, '_'), 120);
