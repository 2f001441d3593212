import assert from 'node:assert/strict';
import { test } from 'node:test';
import { accountGatewayRoutes } from '../../core-contracts/account/routes.ts';
import { userInsightTokenTotalIssue } from '../../core-contracts/account/userInsights.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import {
  parseVeskBrellUserInsightsHydrateResponse,
  parseVeskBrellUserInsightsProfileResponse,
  parseVeskBrellUserInsightsTimezoneInput,
} from './userInsights.ts';

const counters = (...values: (number | null)[]) => {
  const [input, output, reasoning, cacheRead, total] = values.map(value => ({ known: value !== null, value }));
  return { input: input!, output: output!, reasoning: reasoning!, cacheRead: cacheRead!, total: total! };
};

test('a total agrees with its parts, whichever of them it counts', () => {
  for (const [values, issue] of [
    [[3, 4, 1, 2, 7], undefined],
    [[3, 4, 1, 2, 10], undefined],
    [[3, 4, 1, 2, 8], 'total.value'],
    [[3, 4, 1, 2, null], 'total'],
    [[3, 4, null, 2, 7], undefined],
    [[3, 4, null, 2, 9], 'total.value'],
    [[3, null, 1, 2, 3], 'total'],
    [[3, null, 1, 2, null], undefined],
  ] as const) {
    assert.equal(userInsightTokenTotalIssue(counters(...values))?.path.join('.'), issue, String(values));
  }
});

const bound = { product: 'veskbrell', contextId: 'context_1' };
const tokens = counters(0, 0, 0, 0, 0);
const ranking = (kind: string) => ({ ...bound, kind, entries: [] });
function answer(from = '2025-07-01', length = 365) {
  const first = Date.parse(from);
  const days = Array.from({ length }, (_, at) => ({
    date: new Date(first + at * 86_400_000).toISOString().slice(0, 10),
    tokens,
  }));
  return {
    ok: true,
    insights: {
      profile: { ...bound, displayName: 'Mia', timezone: 'UTC', memberSince: null },
      summary: { ...bound, activeDays: 0 },
      activity: { ...bound, from, to: days.at(-1)!.date, days, summary: { tokens } },
      rankings: { skills: ranking('skills'), tools: ranking('tools'), mcp: ranking('mcp'), models: ranking('models') },
    },
  };
}
const read = (sent: unknown, contextId = 'context_1') => parseVeskBrellUserInsightsHydrateResponse(sent, { contextId });

test('a year has 365 days, one after the other', () => {
  for (const [from, to] of [
    ['2024-01-01', '2024-12-30'],
    ['2023-03-02', '2024-02-29'],
    ['2024-03-01', '2025-02-28'],
  ] as const) {
    assert.equal(read(answer(from)).activity.to, to);
  }
  const broken = { message: 'User insights hydrate must contain exactly 365 ascending calendar dates.' };
  for (const length of [364, 366])
    assert.throws(() => read(answer('2025-07-01', length)), broken, JSON.stringify(length));
  const gap = answer();
  gap.insights.activity.days[200]!.date = '2020-01-01';
  assert.throws(() => read(gap), broken);
  const backwards = answer();
  backwards.insights.activity.days.reverse();
  assert.throws(() => read(backwards), broken);
});

test('insights are those of one account, and of the one that asks', () => {
  const own = { message: 'User insights do not belong to the current VeskBrell ProductContext.' };
  assert.throws(() => read(answer(), 'context_2'), own);
  const mixed = answer();
  mixed.insights.rankings.tools.kind = 'skills';
  assert.throws(() => read(mixed), /must share one ProductContext/);
  const foreign = answer();
  foreign.insights.summary.contextId = 'context_2';
  assert.throws(() => read(foreign), /must share one ProductContext/);
  const { profile } = answer().insights;
  const readProfile = (product: string) =>
    parseVeskBrellUserInsightsProfileResponse(
      { ok: true, profile: { ...profile, product } },
      { contextId: 'context_1' },
    );
  assert.equal(readProfile('veskbrell').displayName, 'Mia');
  assert.throws(() => readProfile('veskline'), own);
});

test('the local Core’s insights read, and it takes every time zone that this side lets through', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const { insights, insightsTimezone } = accountGatewayRoutes;
  const { body } = await desktop.ask(insights, insights.path({ days: 365 }));
  const { contextId } = body.insights.profile;
  assert.ok(read(body, contextId).rankings.models.entries.length > 0);
  for (const name of ['UTC', 'Asia/Shanghai', 'America/Argentina/Buenos_Aires', 'Etc/GMT+5']) {
    const timezone = parseVeskBrellUserInsightsTimezoneInput(name);
    const told = await desktop.ask(insightsTimezone, insightsTimezone.path(), { body: { timezone } });
    assert.equal(parseVeskBrellUserInsightsProfileResponse(told.body, { contextId }).timezone, name);
  }
  for (const name of ['', ' UTC', 'Asia/Shang hai', '../UTC', 'x'.repeat(65), null]) {
    assert.throws(() => parseVeskBrellUserInsightsTimezoneInput(name), /timezone/, JSON.stringify(name));
  }
});
