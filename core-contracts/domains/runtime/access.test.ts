import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildVeskBrellModeRequestConfig,
  VESKBRELL_GATEWAY_FAST_MODEL as FAST,
  VESKBRELL_GATEWAY_REASONING_MODEL as REASONING,
  resolveVeskBrellGatewayRouting,
  VESKBRELL_CHAT_MODES,
} from './chatModes.ts';
import { buildVeskCoreServiceProfile } from './coreServiceProfile.ts';
import {
  normalizeCreditBalanceSnapshot as credit,
  normalizeEntitlementSnapshot as entitlement,
} from './entitlements.ts';
import { classifyRuntimeAccessError, describeRuntimeBoundary, describeRuntimeSignals } from './runtimeAccess.ts';
import { buildSandboxLeaseDescriptor, normalizeChatSyncEvent, resolveUserPoolRuntime as pool } from './userPools.ts';

const rows = (cases: [got: unknown, expected: unknown][]) => {
  for (const [got, expected] of cases) assert.deepStrictEqual(got, expected);
};

test('credits and entitlements', () => {
  const none = entitlement(null, 'u');
  rows([
    [credit({ credits: 12 }).balance, 12],
    [
      credit({ balance: '12.5', total_consumed: 3 }),
      {
        source: 'gateway-v4',
        balance: 12.5,
        totalPurchased: 0,
        totalUsed: 3,
        tier: 'free',
        raw: { balance: '12.5', total_consumed: 3 },
      },
    ],
    [entitlement({ tier: 'free', entitlement_snapshot: { tier: 'pro' } }).tier, 'pro'],
    [entitlement({ credits: { remaining: 7 } }).rateLimit, { limit: 7, remaining: 7, used: 0 }],
    [
      [entitlement({ credits: 50 }).credits.balance, entitlement({ credits: 50, remaining: 9 }).rateLimit.remaining],
      [0, 9],
    ],
    [
      entitlement({ rate_limit: { rpm: 60, used: 2 } }).rateLimit,
      { limit: 0, remaining: 0, used: 2, requestsPerMinute: 60 },
    ],
    [
      [none.userId, none.tier, none.source, none.factsSource],
      ['u', 'free', 'gateway-v4', 'gateway-v4'],
    ],
  ]);
});

test('why the runtime did not serve a request', () => {
  const code = (error: object) => classifyRuntimeAccessError(error).code;
  rows([
    [code({ code: ' AUTH_EXPIRED ', status: 402 }), 'auth_expired'],
    [code({ status: '402' }), 'insufficient_credits'],
    [
      classifyRuntimeAccessError({ status: 429, message: 'Gemini is busy' }),
      {
        code: 'gemini_provider_rate_limited',
        category: 'provider_rate_limit',
        prefix: 'Gemini provider rate limited',
        retryable: true,
      },
    ],
    [
      [code({ status: 429 }), code({ status: 503 }), code({ code: 'toString' })],
      ['unknown', 'unknown', 'unknown'],
    ],
    [code({ message: 'vesk-llm runtime', detail: 'for Gemini' }), 'gateway_route_misconfiguration'],
    [code({ detail: 'ERRNO 111' }), 'vesk_llm_runtime_unreachable'],
    [
      describeRuntimeSignals({ continuityState: 'recovered', replayEventCount: 3, latestCheckpointId: 'c' }),
      ['Recovered checkpoint', 'Replay 3', 'Checkpoint c'],
    ],
    [
      [
        describeRuntimeSignals({ replayEventCount: 0 }),
        describeRuntimeSignals(null),
        describeRuntimeBoundary({ latestRiskFamily: 'x' }),
      ],
      [[], [], ['Risk: x']],
    ],
  ]);
});

test('the services of a deployment, without its keys', () => {
  const told = (input: object) => {
    const { mode, services } = buildVeskCoreServiceProfile({ nowIso: 't', ...input });
    return [mode, ...Object.values(services).map(({ provider, status }) => `${provider} ${status}`)];
  };
  rows([
    [
      told({}),
      [
        'test',
        'aws-cognito available',
        'vesk-core.user-pool available',
        'unconfigured unavailable',
        'unconfigured unavailable',
        'unconfigured unavailable',
        'cloud-sandbox unavailable',
        'mysql-conversations available',
        'unconfigured unavailable',
      ],
    ],
    [
      told({ mode: 'production', gatewayUrl: 'x', gatewayConfigured: false }).slice(0, 6).at(-1),
      'unconfigured unavailable',
    ],
    [told({ mode: 'dev', localAuthEnabled: false }).slice(1, 2), ['aws-cognito unavailable']],
    [
      told({ mode: 'dev', localAuthEnabled: true }).slice(1, 6),
      [
        'local-dev-auth available',
        'vesk-core.user-pool available',
        'unconfigured unavailable',
        'local-dev-ledger available',
        'unconfigured unavailable',
      ],
    ],
    [told({ stripeSecretKey: 'sk_test_1', stripePublishableKey: 'pk_live_1' })[3], 'stripe-test available'],
    [told({ stripeSecretKey: 'secret' })[3], 'stripe-test degraded'],
  ]);
  assert.ok(!JSON.stringify(buildVeskCoreServiceProfile({ stripeSecretKey: 'sk_live_secret' })).includes('secret'));
});

test('where Core places a user', () => {
  const told = (request: object) => {
    const { userPoolId, sandboxPoolId, limits, entitlements, routing } = pool(request);
    return [
      userPoolId,
      sandboxPoolId,
      limits.maxConcurrentSandboxes,
      entitlements.crossDeviceSync,
      routing.sandboxRegion,
    ];
  };
  rows([
    [told({ userId: 'local_a', tier: 'enterprise' }), ['veskbrell-local-dev', 'local-dev-sandbox', 1, false, 'local']],
    [
      told({ tenantId: 'acme', tier: 'free' }),
      ['veskbrell-tenant-acme', 'veskbrell-tenant-acme-sandbox', 10, true, 'ap-southeast-2'],
    ],
    [pool({ userId: 'u', tier: 'pro' }).chatSyncNamespace, 'chat:veskbrell-pro:u'],
  ]);
  const long = `user_${'0123456789abcdef'.repeat(2)}`;
  const place = pool({ tier: 'pro', userId: long });
  const lease = (requestedTtlSeconds?: number) =>
    buildSandboxLeaseDescriptor(place, { conversationId: long, ...(requestedTtlSeconds && { requestedTtlSeconds }) });
  const [one, other] = [lease(), lease()];
  assert.deepStrictEqual([lease(30).ttlSeconds, lease(10_000).ttlSeconds, one.ttlSeconds], [60, 3_600, 3_600]);
  assert.ok(
    one.sandboxId === other.sandboxId && one.leaseId !== other.leaseId && one.leaseId.length <= 'lease_'.length + 72,
  );
  const event = normalizeChatSyncEvent(place, { payload: 'text' });
  assert.deepStrictEqual([event.id.startsWith('sync_'), event.type, event.payload], [true, 'conversation.upsert', {}]);
});

test('modes of a chat', () => {
  const config = buildVeskBrellModeRequestConfig;
  const auto = { veskBrellMode: 'auto', veskbrell_mode: 'auto' };
  const flags = { explicitMode: 'auto' };
  const routed = (args?: object) => {
    const { model, route, toolPreference, requestedModel } = resolveVeskBrellGatewayRouting(args);
    return [model, route, toolPreference, requestedModel];
  };
  rows([
    [
      VESKBRELL_CHAT_MODES.map(({ id }) => id),
      ['auto', 'upload_files', 'create_image', 'think', 'deep_research', 'web_search', 'write_edit', 'find_info'],
    ],
    [
      config('auto'),
      {
        ...auto,
        executionContext: {
          ...auto,
          capabilities: flags,
          routing: { ...flags, decisionSource: 'veskbrell-mode-picker' },
        },
        clientCapabilities: flags,
        metadata: auto,
      },
    ],
    [config('think').executionContext.routing.route, 'fast_chat'],
    [routed(), [FAST, 'fast_chat', 'fast_chat', '']],
    [routed({ mode: 'auto', route: 'Browser-Cloud' }), [REASONING, 'browser_cloud', 'browser_cloud', '']],
    [routed({ mode: 'web_search', route: 'desktop_local' }), [FAST, 'desktop_local', 'web_search', '']],
    [routed({ route: 'quick chat', requestedModel: ' m ' }), [FAST, 'quick_chat', 'quick_chat', 'm']],
    [routed({ mode: 'think' }), [REASONING, 'fast_chat', 'fast_chat', '']],
  ]);
});
