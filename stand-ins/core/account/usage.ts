import { createHash } from 'node:crypto';
import { accountGatewayRoutes } from '../../../core-contracts/account/routes.ts';
import { PRODUCT } from '../../../core-contracts/account/values.ts';
import type { Core } from '../core.ts';
import type { Account } from '../server/accounts.ts';
import { ok, refuse, serve } from '../server/handlers.ts';

export interface UsageDay {
  /** As `2026-01-31`, in UTC. */
  date: string;
  input: number;
  output: number;
  reasoning: number;
  cacheRead: number;
  credits: number;
}

const DAY_MS = 86_400_000;
const YEAR = 365;

/** The last year, day by day. Made up for an account that came with this Core, and the same at each look. */
export function usageOf(account: Account, now: number): UsageDay[] {
  const today = Math.floor(now / DAY_MS);
  return Array.from({ length: YEAR }, (_, at) => {
    const date = new Date((today - YEAR + 1 + at) * DAY_MS).toISOString().slice(0, 10);
    if (!account.madeUp) return { date, input: 0, output: 0, reasoning: 0, cacheRead: 0, credits: 0 };
    const chance = createHash('sha256')
      .update(account.userId + date)
      .digest();
    // More from month to month, and every fourth day or so nothing.
    const busy = chance[0]! < 64 ? 0 : (chance.readUInt16BE(1) / 65_536) * (0.3 + (0.7 * at) / YEAR);
    const input = Math.round(busy * 90_000);
    const output = Math.round(input * (0.2 + chance[3]! / 1_024));
    return { date, input, output, reasoning: output >> 2, cacheRead: input >> 1, credits: Math.round(busy * 120) };
  });
}

const known = (value: number) => ({ known: true, value });
function tokens(days: readonly UsageDay[], share = 1) {
  const sum = (key: 'input' | 'output' | 'reasoning' | 'cacheRead') =>
    Math.round(days.reduce((total, day) => total + day[key], 0) * share);
  const input = sum('input');
  const output = sum('output');
  return {
    input: known(input),
    output: known(output),
    reasoning: known(sum('reasoning')),
    cacheRead: known(sum('cacheRead')),
    total: known(input + output),
  };
}

const RANKED = {
  skills: ['Document writer', 'Travel planner', 'Code reviewer'],
  tools: ['web.search', 'file.read', 'file.write', 'browser.open'],
  mcp: ['calendar', 'issue-tracker'],
  models: ['deepseek/deepseek-v4.1-flash', 'openai/gpt-6-luna'],
};

export function usageHandlers({ accounts, clock }: Core) {
  const profile = (account: Account) => ({
    product: PRODUCT,
    contextId: account.contextId,
    displayName: account.name,
    timezone: account.timezone,
    memberSince: account.createdAt,
  });

  return serve(accountGatewayRoutes, accounts.signedIn, {
    insights({ account }) {
      const days = usageOf(account, clock.now());
      const active = days.filter(day => day.input > 0).length;
      const of = { product: PRODUCT, contextId: account.contextId };
      const ranking = (kind: keyof typeof RANKED) => ({
        ...of,
        kind,
        entries: active
          ? RANKED[kind].map((label, at) => ({
              id: label,
              label,
              count: Math.round((active * 3) / (at + 1)),
              tokens: tokens(days, 0.5 / (at + 1)),
            }))
          : [],
      });
      return ok({
        insights: {
          profile: profile(account),
          summary: { ...of, activeDays: active },
          activity: {
            ...of,
            from: days[0]!.date,
            to: days.at(-1)!.date,
            days: days.map(day => ({ date: day.date, tokens: tokens([day]) })),
            summary: { tokens: tokens(days) },
          },
          rankings: {
            skills: ranking('skills'),
            tools: ranking('tools'),
            mcp: ranking('mcp'),
            models: ranking('models'),
          },
        },
      });
    },
    insightsTimezone({ account, body }) {
      const { timezone } = body;
      try {
        new Intl.DateTimeFormat('en', { timeZone: String(timezone) });
      } catch {
        return refuse(400, 'timezone_invalid', 'There is no such time zone.');
      }
      const changed = { ...account, timezone: String(timezone) };
      accounts.update(changed);
      return ok({ profile: profile(changed) });
    },
  });
}
