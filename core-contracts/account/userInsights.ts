/** A year of an account's work with the assistant. */ // assumed, but for the rule about totals
import { exact, list, nullable, orNull, type Read, record, rules, where } from '../../shared/reading/read.ts';
import { bool, canonical, count, is, like, oneOf, text, time } from '../../shared/reading/values.ts';

export const USER_INSIGHTS_V1_LIMITS = { activityDays: 366, rankingLimit: 50 } as const;

/** A number of which Core says whether it knows it. */
const counter = where(record({ known: bool, value: orNull(count) }), it => !it.known || it.value !== null);
const plainCounters = record({
  input: counter,
  output: counter,
  reasoning: counter,
  cacheRead: counter,
  total: counter,
});
export type UserInsightTokenCounters = Read<typeof plainCounters>;

/** Providers count reasoning and cached tokens in or beside the others: a total of either kind is right. */
export function userInsightTokenTotalIssue({ input, output, reasoning, cacheRead, total }: UserInsightTokenCounters) {
  const all = [input, output, reasoning, cacheRead];
  const allKnown = all.every(({ known }) => known);
  const sum = (of: typeof all) => of.reduce((tokens, { value }) => tokens + (value ?? 0), 0);
  if (!total.known) {
    return allKnown
      ? { path: ['total'], message: 'Total Tokens are known whenever every canonical category is known.' }
      : null;
  }
  if (!input.known || !output.known) {
    return { path: ['total'], message: 'Total Tokens are known only when input and output Tokens are known.' };
  }
  if (total.value === sum([input, output]) || (allKnown && total.value === sum(all))) return null;
  return {
    path: ['total', 'value'],
    message: 'Total Tokens must equal input + output (+ reasoning + cache-read) Tokens.',
  };
}

const tokens = rules(plainCounters, (counters, report) => {
  const issue = userInsightTokenTotalIssue(counters);
  if (issue) report(issue.message, ...issue.path);
});

/** A calendar day, as `2026-01-31`. */
const date = where(like(/^\d{4}-\d{2}-\d{2}$/), day => {
  const ms = Date.parse(`${day}T00:00:00Z`);
  return !Number.isNaN(ms) && new Date(ms).toISOString().startsWith(day);
});

const bound = { product: text(120), contextId: text(120) };
const profile = record({
  ...bound,
  displayName: orNull(text(200)),
  /** In which the person's days begin and end. */
  timezone: orNull(canonical(64)),
  memberSince: orNull(time),
});
export type UserInsightsProfile = Read<typeof profile>;

const ranking = record({
  ...bound,
  kind: oneOf(['skills', 'tools', 'mcp', 'models']),
  entries: list(
    record({ id: text(512), label: text(512), count: nullable(count), tokens }),
    USER_INSIGHTS_V1_LIMITS.rankingLimit,
  ),
});

const insights = rules(
  record({
    profile,
    summary: record({ ...bound, activeDays: count }),
    activity: record({
      ...bound,
      from: date,
      to: date,
      days: list(record({ date, tokens }), USER_INSIGHTS_V1_LIMITS.activityDays),
      summary: record({ tokens }),
    }),
    rankings: record({ skills: ranking, tools: ranking, mcp: ranking, models: ranking }),
  }),
  ({ profile, summary, activity, rankings }, report) => {
    const alike = [summary, activity, ...Object.values(rankings)].every(
      part => part.product === profile.product && part.contextId === profile.contextId,
    );
    if (!alike || Object.entries(rankings).some(([name, { kind }]) => kind !== name)) {
      report('Hydrated insights must share one ProductContext and ranking identity.');
    }
  },
);
export type UserInsights = Read<typeof insights>;

export const UserInsightsHydrateResponse = record({ ok: is(true), insights });
export const UserInsightsProfileResponseV1 = record({ ok: is(true), profile });
/** The name of a time zone, as `Asia/Shanghai`. Core knows which there are. */
export const UserInsightsTimezoneUpdateRequestV1 = exact({
  timezone: like(/^[A-Za-z][A-Za-z0-9_+-]*(?:\/[A-Za-z0-9_+-]+){0,2}$/, 64),
});
