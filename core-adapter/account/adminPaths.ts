/**
 * Which paths the admin console may ask for, below the base of each area. Core looks at them again; these tables see to
 * it that nothing else is ever sent.
 */
import {
  adminBetaRoutes,
  adminModelRoutes,
  adminModerationRoutes,
  adminSettingsRoutes,
  adminStatusRoutes,
  adminUsageRoutes,
  adminUserRoutes,
} from '../../core-contracts/account/adminRoutes.ts';
import { ADMIN_BASES } from '../../core-contracts/account/routes.ts';
import { type AnyRoute, hasDotSegment } from '../../core-contracts/routes.ts';

// As they stand in a path: the console has percent-encoded them.
const ID = '[A-Za-z0-9_.~%+-]{1,600}';
const VALUE = '[A-Za-z0-9_.~%+*-]{0,600}';
const REPORT_ID = 'crp_[0-9a-f]{32}';

interface Forms {
  longest: number;
  /** Of ids and query values, by their names in the route table, where they differ from the usual. */
  named?: Readonly<Record<string, string>>;
  value?: string;
  /** Where a route takes a query: how one pair makes up the whole. */
  query?(pair: string): string;
}

const pairsUpTo = (most: number) => (pair: string) => `(?:\\?${pair}(?:&${pair}){0,${most - 1}})?`;

function pathsBelow(base: string, table: Readonly<Record<string, AnyRoute>>, forms: Forms) {
  const { longest, named = {}, value = VALUE, query = () => '' } = forms;
  const allowed = Object.values(table).map(({ methods, template, queryNames }) => {
    const path = template
      .slice(base.length)
      .replaceAll('.', '\\.')
      .replace(/:(\w+)/g, (_, id: string) => named[id] ?? ID);
    const pair = `(?:${queryNames.map(name => `${name}=${named[name] ?? value}`).join('|')})`;
    return { methods: new Set<unknown>(methods), form: new RegExp(`^${path}${queryNames.length ? query(pair) : ''}$`) };
  });
  return (method: unknown, path: unknown): path is string =>
    typeof path === 'string' &&
    path.length <= longest &&
    !hasDotSegment(path) &&
    allowed.some(({ methods, form }) => methods.has(method) && form.test(path));
}

export const adminUsersPathAllowed = pathsBelow(ADMIN_BASES.users, adminUserRoutes, {
  longest: 1_400,
  query: pairsUpTo(7),
});

export const adminUsagePathAllowed = pathsBelow(ADMIN_BASES.usage, adminUsageRoutes, {
  longest: 2_000,
  query: pairsUpTo(8),
});

/** The one that answers a file in place of JSON. */
export const adminUsageIsCsv = (path: string): boolean => path.split('?', 1)[0] === '/export.csv';

export const adminModelsPathAllowed = pathsBelow(ADMIN_BASES.admin, adminModelRoutes, { longest: 700 });
export const adminSettingsPathAllowed = pathsBelow(ADMIN_BASES.admin, adminSettingsRoutes, { longest: 700 });
export const adminBetaPathAllowed = pathsBelow(ADMIN_BASES.beta, adminBetaRoutes, { longest: 700 });

export const adminStatusPathAllowed = pathsBelow(ADMIN_BASES.status, adminStatusRoutes, {
  longest: 40,
  named: { days: '(?:[1-9]|[1-5][0-9]|60)' },
  query: pairsUpTo(1),
});

export const adminModerationPathAllowed = pathsBelow(ADMIN_BASES.moderation, adminModerationRoutes, {
  longest: 900,
  named: { contentReportId: REPORT_ID, reportId: REPORT_ID, runId: '[A-Za-z0-9_.:@%-]{1,600}', text: '[01]' },
  value: '[A-Za-z0-9_=-]{0,600}',
  query: pair => `(?:\\?(?:${pair}(?:&|$))*)?`,
});
