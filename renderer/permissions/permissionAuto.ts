/**
 * How far VeskBrell decides by itself, as Core keeps it.
 * `readSettings`, `readMode` and `decision` are assumed.
 */
import { readBrowserDecisionSettingsView } from '../../core-adapter/run-step-facts/browser/browserDecisions.ts';
import { permissionAutoRoutes } from '../../core-contracts/approvals/permissionAutoRoutes.ts';
import { RUN_PERMISSION_MODES } from '../../core-contracts/run-stream/runCreate.ts';
import { or, record, rows } from '../../shared/reading/read.ts';
import { bool, displayText, oneOf, text } from '../../shared/reading/values.ts';
import { part } from '../page/answers.ts';
import { api, isRefusal, type Refusal } from '../state/bridge.ts';
import type { PermissionMode } from './permissionMode.ts';

const mode = oneOf(RUN_PERMISSION_MODES);

const readSettings = record({
  settings: record({ defaultMode: mode, judgeModelId: or(text(200), null) }),
});
const readMode = record({ mode });
const decision = record({
  decisionId: text(512),
  summary: displayText(2000),
  allowed: bool,
  undone: or(bool, false),
  canUndo: or(bool, false),
});
const readDecisions = record({ decisions: rows(decision), nextCursor: or(text(512), null) });
export type AutoDecision = NonNullable<ReturnType<typeof readDecisions>>['decisions'][number];

const { settings, browserDecision, mode: modeRoute, decisions, undo } = permissionAutoRoutes;
const ask = (path: string, init?: { method: string; body?: unknown }) => api.core.permissionAutoRequest(path, init);

export const autoSettings = () => part(ask(settings.path()), ({ payload }) => readSettings(payload)?.settings);
export const saveAutoSettings = (next: { defaultMode: PermissionMode; judgeModelId: string | null }) =>
  ask(settings.path(), { method: 'PUT', body: next });

/** Which model looks at a page before something is done there. */
export const browserModel = () =>
  part(ask(browserDecision.path()), ({ payload }) => readBrowserDecisionSettingsView(payload));
export const saveBrowserModel = (browserDecisionModelId: string | null) =>
  ask(browserDecision.path(), { method: 'PUT', body: { browserDecisionModelId } });

export const modeOf = (conversationId: string) =>
  part(ask(modeRoute.path({ conversationId })), ({ payload }) => readMode(payload)?.mode);

/** All of them, the newest first: each may be taken back. */
export async function decisionsOf(conversationId: string): Promise<readonly AutoDecision[] | Refusal> {
  const all = new Map<string, AutoDecision>();
  for (let cursor: string | undefined; ; ) {
    const path = decisions.path({ conversationId, limit: 50, cursor });
    const page = await part(ask(path), ({ payload }) => readDecisions(payload));
    if (isRefusal(page)) return page;
    const before = all.size;
    for (const one of page.decisions) all.set(one.decisionId, one);
    // A service that gives the same page for ever has no other.
    if (page.nextCursor === null || all.size === before) return [...all.values()];
    cursor = page.nextCursor;
  }
}
export const undoDecision = (conversationId: string, permissionDecisionId: string) =>
  ask(undo.path({ conversationId, permissionDecisionId }), { method: 'POST' });
