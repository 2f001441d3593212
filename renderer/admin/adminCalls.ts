/** The requests of the console. Each area of paths has a channel of its own, which takes what stands below its base. */
import {
  adminBetaRoutes,
  adminModelRoutes,
  adminModerationRoutes,
  adminStatusRoutes,
  adminUsageRoutes,
  adminUserRoutes,
} from '../../core-contracts/account/adminRoutes.ts';
import { ADMIN_BASES } from '../../core-contracts/account/routes.ts';
import type { Reader } from '../../shared/reading/read.ts';
import type { AdminAnswer } from '../../window-contract/requests/account.ts';
import { part } from '../page/answers.ts';
import { api, isRefusal, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

/** Whether the second sign-in stands; null until it is known. */
export const adminSignIn = createStore<{ isSignedIn: boolean | null }>({ isSignedIn: null });

/** What the console wants of an answer. Core may ask for the second sign-in again at any time. */
export async function consoleAnswer<T>(request: Promise<AdminAnswer>, read: Reader<T>): Promise<T | Refusal> {
  const answer = await part(request, ({ payload }) => read(payload));
  if (isRefusal(answer) && answer.code === 'admin_login_required') adminSignIn.set({ isSignedIn: false });
  return answer;
}

// The tables of allowed paths know no character that needs no escape but has a meaning elsewhere.
const below = (base: string, path: string) =>
  path.slice(base.length).replace(/[!'()]/g, sign => `%${sign.charCodeAt(0).toString(16)}`);

const { admin, users, usage, status, moderation, beta } = ADMIN_BASES;

export const findUsers = (q: string, cursor?: string) =>
  api.admin.usersRequest('GET', below(users, adminUserRoutes.list.path({ q, limit: 50, cursor })));

export const readUser = (userId: string) =>
  api.admin.usersRequest('GET', below(users, adminUserRoutes.get.path({ userId })));

export type UserChange = 'disable' | 'enable' | 'revokeSessions' | 'plan' | 'credits';
export const changeUser = (userId: string, change: UserChange, body: object = {}) =>
  api.admin.usersRequest('POST', below(users, adminUserRoutes[change].path({ userId })), body);

/** Of the days from `from` on, a date as `2026-01-31`. */
export const readUsage = (what: 'summary' | 'users' | 'export', from: string) =>
  api.admin.usageRequest(below(usage, adminUsageRoutes[what].path({ from })));

export const STATUS_PARTS = ['core', 'cloud', 'health', 'ops'] as const;
export const readStatus = (what: (typeof STATUS_PARTS)[number]) =>
  api.admin.statusRequest(below(status, adminStatusRoutes[what].path()));

export const listReports = (of: { status?: string; cursor?: string }) =>
  api.admin.moderationRequest('GET', below(moderation, adminModerationRoutes.reports.path({ ...of, limit: 50 })));
export const readReport = (contentReportId: string) =>
  api.admin.moderationRequest('GET', below(moderation, adminModerationRoutes.report.path({ contentReportId })));
/** From then on the others see that somebody looks at it. */
export const takeReport = (contentReportId: string) =>
  api.admin.moderationRequest('POST', below(moderation, adminModerationRoutes.assign.path({ contentReportId })));
export const closeReport = (contentReportId: string, resolutionNote: string) =>
  api.admin.moderationRequest('POST', below(moderation, adminModerationRoutes.reportStatus.path({ contentReportId })), {
    status: 'closed',
    resolutionNote,
  });
export const replayOf = (runId: string, reportId: string) =>
  api.admin.moderationRequest(
    'GET',
    below(moderation, adminModerationRoutes.replay.path({ runId, text: '1', reportId })),
  );

export const readBeta = (what: 'policy' | 'invites') =>
  api.admin.betaRequest('GET', below(beta, adminBetaRoutes[what].path()));
export const changeBeta = (what: 'policy' | 'invites', body: object = {}) =>
  api.admin.betaRequest('POST', below(beta, adminBetaRoutes[what].path()), body);

export const readModels = (what: 'catalog' | 'auto') =>
  api.admin.modelsRequest('GET', below(admin, adminModelRoutes[what].path()));
export const setDefaultModel = (modelId: string) =>
  api.admin.modelsRequest('POST', below(admin, adminModelRoutes.default.path()), { modelId });
export const showModel = (modelId: string, visible: boolean) =>
  api.admin.modelsRequest('POST', below(admin, adminModelRoutes.visibility.path({ modelId })), { visible });
