/** Why the runtime did not serve a request, and what it tells of itself in short lines. */
import { amount, isFilled, words } from '../../../shared/reading/loose.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';

const METADATA = {
  insufficient_credits: ['billing', 'Insufficient credits', false],
  credit_service_unavailable: ['billing', 'Credit service unavailable', true],
  auth_expired: ['auth', 'Authentication expired', false],
  permission_denied: ['permission', 'Permission denied', false],
  plan_limit_reached: ['plan_limit', 'Usage limit reached', false],
  gemini_provider_rate_limited: ['provider_rate_limit', 'Gemini provider rate limited', true],
  gateway_route_misconfiguration: ['routing', 'Gateway route misconfiguration', false],
  vesk_llm_runtime_unreachable: ['local_runtime', 'Model gateway runtime unavailable', true],
  gemini_provider_unavailable: ['provider_unavailable', 'Gemini provider unavailable', true],
  unknown: ['unknown', '', false],
} as const;
export type RuntimeAccessErrorCode = keyof typeof METADATA;

/** How an error of this code is told, and whether it helps to try again. */
export function codeMetadata(code: string) {
  const known = Object.hasOwn(METADATA, code) ? (code as RuntimeAccessErrorCode) : 'unknown';
  const [category, prefix, retryable] = METADATA[known];
  return { code: known, category, prefix, retryable };
}

const has =
  (...phrases: string[]) =>
  (text: string) =>
    phrases.some(phrase => text.includes(phrase));
const creditService = has(
  'credit_service_unavailable',
  'credit service temporarily unavailable',
  'credit service unavailable',
  'db_unavailable',
);

/** The first that holds names the error. */
const SIGNS: [RuntimeAccessErrorCode, (status: number, text: string) => boolean][] = [
  [
    'insufficient_credits',
    (status, text) => status === 402 || has('insufficient credits', 'payment required', 'top up at settings')(text),
  ],
  ['credit_service_unavailable', (status, text) => status === 503 && creditService(text)],
  [
    'auth_expired',
    (status, text) =>
      status === 401 ||
      has('auth_expired', 'authentication expired', 'authentication required', 'invalid or expired token')(text),
  ],
  [
    'permission_denied',
    (status, text) => status === 403 || has('permission_denied', 'not authorized', 'forbidden')(text),
  ],
  ['plan_limit_reached', (_, text) => has('plan_limit_reached', 'usage limit reached')(text)],
  [
    'gemini_provider_rate_limited',
    (status, text) => status === 429 && has('gemini', 'provider rate', 'rate limited')(text),
  ],
  ['gateway_route_misconfiguration', (_, text) => text.includes('vesk-llm runtime') && text.includes('gemini')],
  [
    'vesk_llm_runtime_unreachable',
    (_, text) =>
      has('persistent model server request failed', 'connection refused', 'urlopen error', 'errno 111')(text),
  ],
  ['gemini_provider_unavailable', (_, text) => has('gemini', 'google provider')(text)],
];

export function classifyRuntimeAccessError(
  error: { status?: unknown; code?: unknown; message?: unknown; detail?: unknown } = {},
) {
  const known = codeMetadata(words(error.code)?.toLowerCase() ?? '');
  if (known.code !== 'unknown') return known;
  const status = amount(error.status) ?? 0;
  const text = `${words(error.message) ?? ''}\n${words(error.detail) ?? ''}`.toLowerCase();
  return codeMetadata(SIGNS.find(([, holds]) => holds(status, text))?.[0] ?? 'unknown');
}

type Line = readonly [prefix: string, key: string];

function describe(runtime: unknown, lines: readonly Line[]): string[] {
  if (!isFilled(runtime)) return [];
  return lines.flatMap(([prefix, key]) => {
    const value = own(runtime, key);
    return words(value) === undefined ? [] : [`${prefix}${value}`];
  });
}

/** Where the run can go on from. */
export function describeRuntimeSignals(runtime: unknown): string[] {
  if (!isRecord(runtime)) return [];
  const state = own(runtime, 'continuityState');
  const replayed = amount(own(runtime, 'replayEventCount')) ?? 0;
  return [
    ...(state === 'recovered' ? ['Recovered checkpoint'] : []),
    ...(state === 'checkpoint_ready' ? ['Checkpoint ready'] : []),
    ...(replayed > 0 ? [`Replay ${replayed}`] : []),
    ...describe(runtime, [['Checkpoint ', 'latestCheckpointId']]),
  ];
}

/** What the run may not pass by itself. */
export const describeRuntimeBoundary = (runtime: unknown): string[] =>
  describe(runtime, [
    ['Boundary: ', 'latestExecutionBoundary'],
    ['Risk: ', 'latestRiskFamily'],
    ['Takeover: ', 'latestTakeoverKind'],
    ['Replay safety: ', 'replaySafety'],
  ]);

/** What the run goes on with. */
export const describeRuntimeGuidance = (runtime: unknown): string[] =>
  describe(runtime, [
    ['Focus: ', 'recoveryFocus'],
    ['Next action: ', 'recoveryNextAction'],
    ['Blocked: ', 'blockedReason'],
    ['Transfer: ', 'transferPolicy'],
    ['Guard: ', 'executionGuard'],
  ]);
