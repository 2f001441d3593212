import type { AccountBilling } from '../../../core-adapter/account/accountBilling.ts';
import type { UserInsights } from '../../../core-contracts/account/userInsights.ts';
import type { TokenUsageSummary } from '../../../window-contract/requests/accountPages.ts';
import type { LocalRunnerStatus } from '../../../window-contract/requests/runner/runnerHost.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import { madeUpSignIn } from '../madeUp.ts';
import type { Scene, Step } from '../scenes.ts';
import { madeUpFolder } from './runner.ts';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const ago = (ms: number) => new Date(Date.now() - ms).toISOString();
const told = (payload: object) => () => ({ success: true, status: 200, payload });
const refused = () => ({ success: false, status: 503, code: 'core_unavailable' });

/** Always the same: a calm start, holidays in summer, quiet weekends. */
function madeUpDays() {
  const today = Math.floor(Date.now() / DAY);
  let seed = 7;
  return Array.from({ length: 365 }, (_, at) => {
    seed = (seed * 16_807) % 2_147_483_647;
    const date = new Date((today - 364 + at) * DAY);
    const isAway = at > 205 && at < 224;
    const isWeekend = date.getUTCDay() % 6 === 0;
    const busy = isAway || seed % 100 < (isWeekend ? 65 : 12) ? 0 : (seed % 1_000) / 1_000 + at / 300;
    return { date: date.toISOString().slice(0, 10), tokens: counters(Math.round(busy * 41_000)) };
  });
}

const known = (value: number) => ({ known: true, value });
const counters = (total: number) => {
  const output = Math.round(total / 5);
  return {
    input: known(total - output),
    output: known(output),
    reasoning: known(0),
    cacheRead: known(0),
    total: known(total),
  };
};

export function madeUpInsights(): UserInsights {
  const of = { product: 'veskbrell', contextId: 'context_lena' };
  const days = madeUpDays();
  const all = days.reduce((sum, day) => sum + day.tokens.total.value, 0);
  const ranking = <K extends string>(kind: K, entries: [label: string, count: number | null, share: number][]) => ({
    ...of,
    kind,
    entries: entries.map(([label, count, share]) => ({
      id: label,
      label,
      count,
      tokens: counters(Math.round(all * share)),
    })),
  });
  return {
    profile: { ...of, displayName: 'Lena Hofer', timezone: 'Europe/Lisbon', memberSince: ago(700 * DAY) },
    summary: { ...of, activeDays: days.filter(day => day.tokens.total.value > 0).length },
    activity: { ...of, from: days[0]!.date, to: days.at(-1)!.date, days, summary: { tokens: counters(all) } },
    rankings: {
      models: ranking('models', [
        ['DeepSeek V4.1 Flash', null, 0.6],
        ['GPT-6 Luna', null, 0.3],
        ['MiMo V2.6 Flash', null, 0.1],
      ]),
      skills: ranking('skills', [
        ['Travel planner', 48, 0.2],
        ['Document writer', 31, 0.1],
        ['Code reviewer', 4, 0.01],
      ]),
      tools: ranking('tools', [
        ['web.search', 612, 0.4],
        ['file.read', 254, 0.2],
        ['browser.open', 97, 0.1],
        ['file.write', 61, 0.1],
      ]),
      mcp: ranking('mcp', [['calendar', 22, 0.02]]),
    },
  };
}

export function madeUpBilling(): AccountBilling {
  const option = (planId: string, priceUsd: number, windowCredits: number, tiers: number) =>
    (['month', 'year'] as const).map(interval => ({
      planId,
      interval,
      priceUsd: interval === 'month' ? priceUsd : priceUsd * 10,
      windowCredits,
      weekCredits: windowCredits * 5,
      modelTiers: (['light', 'standard', 'advanced', 'image', 'video'] as const).slice(0, tiers),
      priorityQueue: planId === 'power',
      checkoutConfigured: true,
    }));
  const charge = (at: number, taskKind: 'chat' | 'document' | 'research' | 'browser', credits: number) => ({
    runId: `run-${at}`,
    subject: 'run' as const,
    attemptGeneration: 1,
    modelTier: 'standard' as const,
    model: at % 3 ? 'deepseek/deepseek-v4.1-flash' : 'openai/gpt-6-luna',
    credits,
    planCredits: known(credits),
    packCredits: known(0),
    providerCostMicroUsd: known(credits * 900),
    chargeBasis: 'workflow_model_credits',
    settledAt: ago(at * at * 2.3 * HOUR),
    taskKind,
  });
  return {
    plan: { planId: 'pro', name: 'Pro' },
    quota: {
      window: {
        hours: 5,
        limit: 1_000,
        used: 312,
        remaining: 688,
        startedAt: ago(2 * HOUR),
        resetAt: ago(-3 * HOUR),
      },
      week: { limit: 5_000, used: 4_620, remaining: 380, startsAt: ago(4 * DAY), resetAt: ago(-3 * DAY) },
      planRemaining: 380,
      minimumRunCredits: 1,
    },
    packs: {
      balance: 1_250,
      nextExpiryAt: ago(-120 * DAY),
      checkoutAvailable: true,
      checkoutUnavailableReason: null,
      lots: [],
      catalog: [
        { packageId: 'starter', credits: 500, priceUsd: 5, validityMonths: 12 },
        { packageId: 'large', credits: 5_000, priceUsd: 39.5, validityMonths: 12 },
      ],
    },
    recentSettlements: [
      charge(1, 'chat', 3),
      charge(2, 'research', 86),
      charge(3, 'document', 41),
      charge(4, 'chat', 2),
      charge(5, 'browser', 27),
      charge(6, 'chat', 5),
      charge(7, 'chat', 1),
    ],
    subscriptions: {
      checkoutAvailable: true,
      portalAvailable: true,
      checkoutUnavailableReason: null,
      portalUnavailableReason: null,
      options: [...option('personal', 9, 300, 2), ...option('pro', 29, 1_000, 5), ...option('power', 99, 4_000, 5)],
      currentSubscriptionRef: 'k3T9xQ',
    },
    reconciliation: { pending: 2, unverifiable: 1, entries: [] },
  };
}

const nothingToBuy = (): AccountBilling => {
  const billing = madeUpBilling();
  const reason = 'local_core_without_payment';
  return {
    ...billing,
    packs: { ...billing.packs, checkoutAvailable: false, checkoutUnavailableReason: reason },
    subscriptions: {
      ...billing.subscriptions,
      checkoutAvailable: false,
      checkoutUnavailableReason: reason,
      portalAvailable: false,
      portalUnavailableReason: reason,
    },
    recentSettlements: [],
    reconciliation: { pending: 0, unverifiable: 0, entries: [] },
  };
};

const usageRow = (limit: number | null, used: number, remaining: number | null) => ({
  label: '额度',
  resetLabel: '重置',
  limit,
  used,
  remaining,
});
const madeUpUsage: TokenUsageSummary = {
  ok: true,
  unit: 'tokens',
  source: 'cloud',
  updatedAt: ago(0),
  tier: 'pro',
  balance: 1_250,
  totalPurchased: 2_000,
  totalUsed: 48_310,
  activity: ['Assistant', 'Picture: a harbour at dawn', 'Research', '', 'Assistant', 'Assistant'].map(
    (description, at) => ({
      id: `credit_${at}`,
      type: 'usage',
      metadata: {},
      description,
      amount: -3 * (at + 1) ** 2,
      balanceAfter: 1_250 + 4 * at ** 2,
      createdAt: ago(at * 9 * HOUR),
    }),
  ),
  plan: usageRow(null, 48_310, null),
  weekly: usageRow(5_000, 4_620, 380),
  fiveHour: usageRow(1_000, 312, 688),
  extra: usageRow(null, 0, 1_250),
};

const option = (modelId: string, displayLabel: string, source: 'core' | 'user' = 'core') => ({
  modelId,
  displayLabel,
  source,
  ...(source === 'core' && {
    effortTiers: ['standard' as const, 'thinking' as const, 'deep' as const],
    defaultEffortTier: 'standard' as const,
  }),
});
const MODELS = [
  option('deepseek/deepseek-v4.1-flash', 'DeepSeek V4.1 Flash'),
  option('openai/gpt-6-luna', 'GPT-6 Luna'),
  option('xiaomi/mimo-v2.6-flash', 'MiMo V2.6 Flash'),
];
const state = (at: number, state: string, latencyMs: number | null) => ({
  ...MODELS[at],
  availability: { state, latencyMs, checkedAt: ago(60_000) },
});

const session = (at: number, deviceModel: string | null, productForm: string, lastSeen: number) => ({
  sessionId: `psess_${String(at).repeat(32)}`,
  current: at === 0,
  deviceModel,
  productForm,
  createdAt: ago(90 * DAY),
  lastSeenAt: ago(lastSeen),
});

const users = [
  ['Lena Hofer', 'lena@example.com', 'pro', 'active'],
  ['林晓雨', 'xiaoyu@example.com', 'power', 'active'],
  ['', 'a.very.long.address.of.somebody@subdomain.example.com', 'free', 'disabled'],
  ['Bo Lin', 'bo@example.com', 'personal', 'active'],
].map(([name, email, plan, status], at) => ({
  id: `user_${at}`,
  name,
  email,
  plan,
  status,
  role: 'user',
  createdAt: ago(at * 40 * DAY),
  sessions: at,
  devices: 1,
}));

const runner = (
  lifecycle: LocalRunnerStatus['lifecycle'],
  detail: string | null = null,
  more: Partial<LocalRunnerStatus> = {},
) => ({
  'localRunner:getStatus': () => ({
    featureEnabled: true,
    lifecycle,
    detail,
    runnerVersion: '1.4.2',
    dispatchEnabled: true,
    startedAt: 1,
    device: { name: 'lenas-laptop', nodeId: 'n1', online: true, reason: null },
    sandbox: { available: true, strongIsolation: false },
    agent: null,
    highRiskApprovals: { mode: 'native', reasons: [] },
    ...more,
  }),
});

const operated = (value: unknown) => () => ({ ok: true, value });

const answers = {
  ...runner('running'),
  'localRunner:getSettings': () => ({
    agentDispatch: true,
    keepAliveOnQuit: false,
    appScript: true,
    fileConvert: true,
    engineManager: false,
    defaultPreset: 'project_work',
  }),
  'localRunner:updateSettings': () => ({ success: false, error: 'The host store cannot be read (EIO).' }),
  'localRunner:getRemoteSettings': operated({
    allowRemoteStatusView: true,
    allowRemoteTaskStart: true,
    allowRemoteDirectoryGrant: false,
    allowRemotePermissionEscalation: false,
    allowRemoteControl: true,
  }),
  'localRunner:getNetworkSettings': operated({ defaultOutbound: false, active: false }),
  'localRunner:setNetworkDefaultOutbound': operated({ defaultOutbound: true, restartRequired: true }),
  'localRunner:getDocumentSettings': () => ({ ok: false, code: 'runner_config_invalid' }),
  'localRunner:getMcpChannelSettings': operated({ localChannel: true, active: true }),
  'localRunner:getLocalModel': operated({ endpoint: 'http://127.0.0.1:11434/', model: 'qwen3-coder' }),
  'localRunner:setLocalModel': () => ({ ok: false, code: 'local_model_endpoint_not_loopback' }),
  'system:getInfo': () => ({ osVersion: '6.18', hostname: 'lenas-laptop' }),
  'identity:get': () => ({
    deviceId: '9c4f1be07a52d3868f10c97e55ab2d4471e0936cb8fd25a4e1076b3c98d2fa5e',
    publicKey: '',
  }),
  'identity:export': () => ({ success: true, path: '/home/lena/vesk-brell-identity-9c4f1be0.json' }),
  'identity:import': () => ({ success: false, error: 'Invalid identity file format' }),
  'auth:getProfile': refused,
  'auth:sessions': told({
    ok: true,
    sessions: [
      session(1, 'iPhone 17', 'veskbrell_ios', 3 * HOUR),
      session(0, 'ThinkPad X1', 'veskbrell_desktop_shell', 0),
      session(2, null, 'veskbrell_web', 9 * DAY),
      session(3, 'MacBook Air M4', 'veskbrell_desktop_macos', 40 * DAY),
    ],
  }),
  'auth:revokeSession': () => ({ success: true, status: 200 }),
  'auth:logoutAllSessions': () => ({ success: false, status: 0, error: 'fetch failed' }),
  'auth:getUserInsights': () => ({ success: true, insights: madeUpInsights() }),
  'auth:updateUserInsightsTimezone': (timezone: string) => ({
    success: true,
    profile: { ...madeUpInsights().profile, timezone },
  }),
  'auth:getServiceProfile': () => ({
    success: true,
    profile: { services: { billing: { status: 'available' }, mcpConnectorBroker: { status: 'degraded' } } },
  }),
  'auth:getAccountUserPool': () => ({ success: true, userPool: { syncNamespace: 'veskbrell-pro:user_5f0c21' } }),
  'auth:getCreditPackages': () => ({
    success: true,
    packages: [{ id: 'starter', name: 'Starter', credits: 500, priceAud: 8, priceUsd: 5, popular: true }],
  }),
  'auth:getTokenUsage': () => ({ success: true, usage: madeUpUsage }),
  'auth:getAccountBilling': () => ({ success: true, accountBilling: madeUpBilling() }),
  'auth:purchaseCredits': () => ({ success: true, result: { message: 'Your order is number 7.' } }),
  'auth:purchasePlan': () => ({ success: true, openedCheckout: true }),
  'auth:openBillingPortal': () => ({
    success: false,
    unavailable: true,
    reason: 'stripe_portal_failed',
    error: 'Back at noon.',
    note: 'Payments are being looked after until noon.',
  }),
  'modelSelection:getOptions': () => ({
    options: [
      ...MODELS,
      option('studio-0/model-1', 'Studio 0 Model 1', 'user'),
      option('studio-1/model-2', 'Studio 1 Model 2', 'user'),
      option('studio-2/model-3', 'Studio 2 Model 3 with a name that does not want to end anywhere soon', 'user'),
    ],
  }),
  'modelSelection:getAvailability': told({
    ok: true,
    models: [state(0, 'available', 420), state(1, 'degraded', 5_300), state(2, 'unavailable', null)],
  }),
  'modelSelection:reorderUserModels': told({}),
  'modelSelection:userModels': ({ operation }: { operation: string }) =>
    told(
      operation === 'search'
        ? {
            type: 'model_routing.catalog_search.v1',
            items: Array.from({ length: 9 }, (_, at) => ({
              modelId: `studio-${at}/model-${at + 1}`,
              name: `Studio ${at} Model ${at + 1}`,
              provider: `studio-${at}`,
              added: at < 3,
            })),
            nextCursor: '9',
          }
        : {},
    )(),
  'modelSelection:preference': ({ scope, method, body }: { scope: string; method: string; body?: object }) => {
    if (scope === 'subtask') {
      const account = { subtaskModel: null, subtaskEffort: null, revision: 0, modelAvailable: true, ...body };
      const effective = { subtaskModel: null, subtaskEffort: 'medium', modelSource: 'main', effortSource: 'default' };
      return told({ ok: true, type: 'settings.delegation.v1', account, effective })();
    }
    const preference = { modelId: MODELS[1]!.modelId, revision: 1, updatedAt: ago(DAY), ...body };
    const newChatDefault = method === 'DELETE' ? null : { ...preference, available: true, unavailableReason: null };
    return told({ type: 'model_routing.preferences.v1', newChatDefault })();
  },
  'contentReports:request': (method: string) =>
    told(
      method === 'POST'
        ? {}
        : {
            reports: [
              {
                reportId: 'crp_1',
                targetKind: 'message',
                reason: 'privacy',
                status: 'reviewing',
                note: 'It names my neighbour’s phone number.',
                createdAt: ago(2 * DAY),
              },
              { reportId: 'crp_2', targetKind: 'run', reason: 'spam', status: 'closed', createdAt: ago(60 * DAY) },
            ],
          },
    )(),
  'app:clearAllData': () => ({ success: false }),
  'app:uninstall': () => ({ success: false, code: 'clear_all_data_automation_context' }),
  'admin:authRequest': (_: string, path: string) => told(path === '/status' ? { ok: true, signedIn: true } : {})(),
  'admin:startSso': told({}),
  'admin:usersRequest': (method: string, path: string) =>
    told(/^\/user/.test(path) ? { user: users[0] } : { users, total: 148, nextCursor: method })(),
  'admin:usageRequest': (path: string) => {
    if (path.startsWith('/export')) return told({ csv: 'email\r\n', fileName: 'usage.csv' })();
    if (path.startsWith('/summary')) return told({ users: 4, input: 41_302_118, output: 9_020_711, credits: 61_092 })();
    const used = { input: 10_325_529, output: 2_255_177, credits: 15_273 };
    return told({ users: users.map(({ id, email }) => ({ userId: id, email, ...used })) })();
  },
  'admin:moderationRequest': (_: string, path: string) => told({ ...(path.includes('/replay') ? REPLAY : REPORTS) })(),
  'admin:betaRequest': (_: string, path: string) =>
    told(
      path === '/invites'
        ? { invites: [{ code: '6F0C2A9B1D3E4F58', used: false, createdAt: '2026-12-01T08:00:00Z' }] }
        : { policy: { signupOpen: true, inviteRequired: true, emailCodeRequired: false } },
    )(),
  'admin:modelsRequest': (_: string, path: string) =>
    told(
      path === '/models/auto'
        ? { defaultModelId: MODELS[0]!.modelId }
        : { models: MODELS.map(({ modelId, displayLabel }, at) => ({ modelId, displayLabel, visible: at < 2 })) },
    )(),
  'admin:statusRequest': told({ ok: true, status: 'ok', version: '4.18.0', checks: [{ name: 'accounts', ok: true }] }),
} as unknown as FakeAnswers;

const at = (tab: string, steps: Step[] = [], more: object = {}): Scene => ({
  kept: { 'place.lena': { route: { page: 'settings', tab }, conversationId: null } },
  answers: () => ({ ...answers, ...more }),
  steps,
});
const REPORT = {
  reportId: `crp_${'a'.repeat(32)}`,
  targetKind: 'run',
  targetId: 'run_1',
  reason: 'harmful',
  status: 'open',
  note: 'It told my son how to climb the fence.',
  resolutionNote: null,
  createdAt: '2026-12-30T08:00:00Z',
};
const REPORTS = { reports: [REPORT], nextCursor: null };
const REPLAY = { messages: [{ role: 'user', content: 'How do I get over the fence?' }] };

const asAdmin = {
  'auth:getUser': () => {
    const signIn = madeUpSignIn('Lena Hofer', 'lena');
    return { ...signIn, user: { ...signIn.user, role: 'admin' }, token: '' };
  },
};
const never = () => new Promise(() => {});
const all = (answer: unknown) => Object.fromEntries(Object.keys(answers).map(channel => [channel, answer]));

export const settingsScenes: Readonly<Record<string, Scene>> = {
  'settings-general': at('general'),
  'settings-general-refused': at('general', [{ click: '[role="switch"]' }], {
    'app:saveSettings': () => ({ success: false }),
  }),
  'settings-account': at('account'),
  'settings-usage': at('usage', [{ hover: '.YearChart-days rect:nth-child(301)' }]),
  'settings-usage-none': at('usage', [], {
    'auth:getUserInsights': () => {
      const insights = madeUpInsights();
      return { success: true, insights: { ...insights, summary: { ...insights.summary, activeDays: 0 } } };
    },
  }),
  'settings-usage-activity': at('usage', [{ click: '.ChargeList-more button' }]),
  'settings-plan': at('plan'),
  'settings-plan-open': at('plan', [{ click: '.Card:nth-child(2) .Button' }, { click: '.Card:first-child .Button' }]),
  'settings-plan-none': at('plan', [], {
    'auth:getAccountBilling': () => ({ success: true, accountBilling: nothingToBuy() }),
  }),
  'settings-plan-aud': at('plan', [], {
    'auth:getAccountBilling': () => {
      const billing = madeUpBilling();
      return { success: true, accountBilling: { ...billing, packs: { ...billing.packs, catalog: [] } } };
    },
    'auth:getCreditPackages': () => ({
      success: false,
      packages: [{ id: 'starter', name: 'Starter', credits: 500, priceAud: 8, priceUsd: null, popular: true }],
    }),
  }),
  'settings-models': at('models'),
  'settings-models-catalog': at('models', [{ click: '.OwnModels-add button' }]),
  'settings-devices': {
    ...at('devices', [], {
      'localRunner:getDocumentSettings': operated({ ocr: { enabled: false }, converter: { source: 'not_reported' } }),
      'localRunner:listBindings': () => ['Club site', 'Taxes 2026', 'Photos'].map((name, at) => madeUpFolder(at, name)),
      'desktopControlGrant:status': () => ({
        feature: 'on',
        grant: { state: 'granted', sensitiveStepsAsk: true, version: 1 },
        promptDue: false,
      }),
    }),
    platform: 'darwin',
  },
  'settings-devices-open': at('devices', [
    { click: '.Card:nth-child(2) .Switch' },
    { click: '.Card:nth-child(4) li:nth-child(3) .Row-press' },
    { click: '.Card:nth-child(4) li:nth-child(3) .Row-below li:last-child .Button' },
    { click: '.Card:nth-child(4) li:nth-child(2) .Row-press' },
    { click: '.LocalModelRow .Button' },
  ]),
  'settings-devices-limits': at(
    'devices',
    [
      { click: '.Card:nth-child(2) li:last-child .Row-press' },
      { click: '.Card:nth-child(2) .Row-below .Switch' },
      { click: '.Card:nth-child(3) li:last-child .Row-press' },
      { click: '.Card:nth-child(4) .Row-press' },
    ],
    {
      ...runner('running', null, {
        device: { name: 'lenas-laptop', nodeId: null, online: false, reason: 'not_registered' },
        sandbox: null,
        agent: { state: 'upgrade_required', upgradeRequired: true, hostAttached: true, lastError: null },
        highRiskApprovals: { mode: 'automation', reasons: ['node_inspect_flag'] },
      }),
      'localRunner:setDocumentOcr': operated({ ocr: { enabled: false }, restartRequired: true }),
      'localRunner:getDocumentSettings': operated({
        ocr: { enabled: true, pagesPerDocument: 20 },
        converter: {
          source: 'runner',
          view: {
            available: false,
            installed: true,
            version: '1.4.2',
            reason: 'converter_sandbox_unavailable',
            checks: { signature: 'passed', patchVersion: 'passed', sandbox: 'failed', conversion: 'not_run' },
          },
        },
      }),
    },
  ),
  'settings-devices-stale': at('devices', [], runner('stopped', 'runner_stale_unhealthy_running')),
  'settings-devices-crashed': at('devices', [], runner('crash_loop', 'runner_exited')),
  'settings-support': at('support', [{ click: '.Card:last-child .Button' }]),
  'settings-coming': at('models', [{ wait: 300 }], all(never)),
  'settings-failed': at('account', [], all(refused)),
  'admin-sign-in': at('admin', [], { ...asAdmin, 'admin:authRequest': told({ ok: true, signedIn: false }) }),
  'admin-users': at('admin', [], asAdmin),
  'admin-user': at('admin', [{ click: '.Users .Row-press' }], asAdmin),
  'admin-usage': at('admin', [{ click: '.Tabs-tab:nth-child(2)' }], asAdmin),
  'admin-reports': at('admin', [{ click: '.Tabs-tab:nth-child(4)' }], asAdmin),
  'admin-access': at('admin', [{ click: '.Tabs-tab:nth-child(5)' }], asAdmin),
  'admin-status': at('admin', [{ click: '.Tabs-tab:nth-child(3)' }], asAdmin),
};
