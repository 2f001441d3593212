import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  normalizeContextBudgetEnvelope as budget,
  normalizeContextCompressionMetadata as compression,
  serializeContextCompressionMetadata,
} from './contextCompression.ts';
import { normalizeRuntimeLatencyTrace } from './latencyTrace.ts';
import { normalizeRequestRoutingDecision as decision } from './requestRouting.ts';
import {
  normalizeRequestRoutingToolPreference as preference,
  normalizeRequestRoutingTarget as route,
} from './routingTargets.ts';
import {
  normalizeRuntimeErrorEnvelope as envelope,
  sanitizeRuntimeErrorMessage as message,
  normalizeRuntimeErrorCategory,
  normalizeRuntimeRetryability as retryability,
} from './runtimeErrors.ts';
import { normalizeToolResultSummary as result } from './toolResults.ts';

const rows = (cases: [got: unknown, expected: unknown][]) => {
  for (const [got, expected] of cases) assert.deepStrictEqual(got, expected);
};

test('routes and tool preferences differ on purpose', () => {
  rows([
    [
      [route('desktop'), route('chrome_extension'), route('file_generation'), route('moon')],
      ['runtime_agent', 'browser_extension', 'artifact_generation', 'unknown'],
    ],
    [
      [preference('vesk_browser_companion'), preference('desktop'), preference('file_generation')],
      ['browser_extension', 'vesk_use', 'unknown'],
    ],
    [preference(undefined, 'web_search'), 'web_search'],
    [preference(undefined, 'runtime_agent', 'desktop_local'), 'vesk_use'],
    [preference(undefined, 'fast_chat', 'browser_extension'), 'browser_extension'],
    [preference(undefined, 'fast_chat'), 'unknown'],
    [preference(undefined, 'live_surface_edit', 'browser_cloud'), 'unknown'],
    [preference('unknown', 'web_search'), 'unknown'],
  ]);
});

test('errors are told in one form, without what they were made from', () => {
  const told = (value: unknown) => {
    const got = envelope(value);
    return got && [got.code, got.status, got.message, got.retryable, got.retryability];
  };
  const at = 'Traceback (most recent call last)\n  at run (a.js)\nstderr: x\nThe disk is full.\r\nMore';
  rows([
    [told({ status: 404 }), undefined],
    [told({ statusCode: 404 }), ['runtime_error_404', 404, undefined, false, 'not_retryable']],
    [told({ error: 'Broken' }), ['runtime_error_500', 500, 'Broken', false, 'not_retryable']],
    [
      told({ errorEnvelope: { code: 'Rate_Limited', retryability: 'transient' }, status: 429 }),
      ['rate_limited', 429, undefined, false, 'retryable'],
    ],
    [told({ errorEnvelope: false, code: 'x' }), undefined],
    [told({ statusCode: 1000 })?.[1], 599],
    [told({ statusCode: 12.9 })?.slice(0, 2), ['runtime_error_12', 100]],
    [told({ statusCode: 0 })?.slice(0, 2), ['runtime_error_500', 100]],
    [told({ code: 'x', status: '503' })?.[1], 503],
    [told({ error_envelope: { code: 'x', retryable: false }, retryable: true })?.[3], false],
    [told({ message: '', error: 'Broken' })?.[2], undefined],
    [message(at), 'The disk is full.'],
    [message('at run (a.js)\n  at x'), 'at run (a.js) at x'],
    [message('At least one file failed.\nTry again.'), 'Try again.'],
    [message(null), undefined],
    [
      [retryability(undefined, true), retryability('unknown', true)],
      ['retryable', 'unknown'],
    ],
    [
      [retryability({ reason: 'captcha_required' }), retryability({ retryable: true })],
      ['user_action_required', 'retryable'],
    ],
    [
      [normalizeRuntimeErrorCategory('Credits'), normalizeRuntimeErrorCategory('network')],
      ['billing', 'unknown'],
    ],
  ]);
  const { raw, rawPromptIncluded, productScoped } = envelope({
    error: 'x',
    rawPromptIncluded: true,
    prompt: 'secret',
  })!;
  assert.deepStrictEqual([raw, rawPromptIncluded, productScoped], [{}, false, false]);
});

test('tool results and where the time went', () => {
  const plain = {
    type: 'tool.result_summary',
    toolName: 'web_search',
    status: 'succeeded',
    artifacts: [],
    citations: [],
    ok: true,
    metadata: {},
  };
  const failed = result({
    tool: 't',
    status: 'retry_exhausted',
    error: { code: 'timeout', message: 'Timed out', retryable: true },
  })!;
  const spans = [{ name: 'model' }, {}, { phase: 'bridge', status: 'queued' }];
  const trace = normalizeRuntimeLatencyTrace({ route: 'desktop', spans })!;
  const sent = { tool: 'web_search', ok: true };
  rows([
    [result(sent), { ...plain, raw: sent }],
    [
      [failed.status, failed.error?.retryability, failed.retryability, failed.errorEnvelope?.status],
      ['failed', 'retryable', 'retryable', 500],
    ],
    [result({ tool: 't', error: 'Broken' })?.error?.message, 'Unknown tool error'],
    [result({ tool: 't', error: 'Broken' })?.errorEnvelope?.message, 'Broken'],
    [result({ tool: 't', status: 'ok', ok: true })?.status, 'unknown'],
    [result({ tool: 't', executionState: 'completed' })?.status, 'succeeded'],
    [
      [result({ tool: 't', ok: false })?.status, result({ tool: 't', ok: false })?.errorEnvelope],
      ['failed', undefined],
    ],
    [
      [
        result({ tool: 't', cacheHit: true })?.cache?.enabled,
        result({ tool: 't', cache_enabled: 'no' })?.cache?.enabled,
      ],
      [true, false],
    ],
    [
      result({ tool: 't', budget: { metadata: { raw_tool_output_is_budgeted: true } } })?.budget?.policy,
      'raw_tool_output_budgeted',
    ],
    [result({ tool: 't', budget: { maxChars: 1 } })?.budget?.requestRoute, 'unknown'],
    [result({ tool: 't', citations: ['a', 'b'] })?.citations, [{ metadata: {} }, { metadata: {} }]],
    [result({ ok: true }), undefined],
    [
      [trace.route, trace.spans.map(({ name, status }) => [name, status])],
      [
        'runtime_agent',
        [
          ['model', 'unknown'],
          ['bridge', 'pending'],
        ],
      ],
    ],
  ]);
});

test('compression and budget, in both spellings', () => {
  const nested = { maxNewTokensCap: 512, rawTokens: 100 };
  const got = compression({ contextCompression: nested, rawTokens: 200 })!;
  const flat = budget({
    contextWindow: 9,
    usedTokens: '7',
    over_budget: 'yes',
    tool_budget_chars: 4000,
    compression: null,
  })!;
  rows([
    [
      [got.maxNewTokensCap, got.rawTokens, got.legacy.context_compression.raw_tokens, got.contextCompression.raw],
      [512, 200, 200, nested],
    ],
    [compression({ context_summary: 'x' })?.legacy, { context_summary: 'x', context_compression: {} }],
    [compression({ context_summary: 'x' })?.summary, 'x'],
    [
      compression({ maxNewTokensCap: 256, context_compression: { max_new_tokens_cap: 512 }, contextCompression: {} })
        ?.maxNewTokensCap,
      512,
    ],
    [compression({}), undefined],
    [
      [serializeContextCompressionMetadata({}), serializeContextCompressionMetadata(null)],
      [{ context_compression: {} }, undefined],
    ],
    [
      [
        flat.maxContextTokens,
        flat.usedTokens,
        flat.compression?.usedTokens,
        flat.overBudget,
        flat.toolResultBudgetChars,
      ],
      [9, 7, 7, true, 4000],
    ],
    [
      [
        budget({ compression: { raw_tokens: 10 }, rawTokens: 20 })?.rawTokens,
        budget({ compression: { raw_tokens: 10 } })?.rawTokens,
      ],
      [20, 10],
    ],
  ]);
});

test('which way a request went', () => {
  const told = (value: object) => {
    const got = decision(value)!;
    return [
      got.route,
      got.requiresRuntime,
      got.requiresVeskUse,
      got.requiresLiveSurface,
      got.localOnly,
      got.toolPreference,
      got.legacyToolPreference,
    ];
  };
  rows([
    [told({ route: 'live_preview' }), ['live_guidance', true, false, true, false, 'live_guidance', undefined]],
    [
      told({ route: 'web_search', tool: 'juggle' }),
      ['web_search', false, false, false, false, 'web_search', undefined],
    ],
    [told({ tool: 'juggle' }), ['unknown', false, false, false, false, undefined, 'juggle']],
    [
      told({ requestedExecutionSurface: 'desktop_local', requiresVeskUse: false }),
      ['unknown', false, false, false, true, 'vesk_use', undefined],
    ],
    [
      told({ surface: 'moon', executionSurface: null, route: 'desktop' }),
      ['runtime_agent', false, false, false, false, undefined, undefined],
    ],
    [told({ route: 'desktop' }), ['runtime_agent', false, true, false, true, 'vesk_use', undefined]],
    [
      decision({ fallbackRoutes: ['search', 'nope', 'memory', 'search'] })?.fallbackRoutes,
      ['web_search', 'memory_recall', 'web_search'],
    ],
    [decision({ metadata: { raw_tokens: 5 } })?.contextCompression?.rawTokens, 5],
    [decision({ score: 7 })?.confidence, 1],
    [decision({}), undefined],
  ]);
});
