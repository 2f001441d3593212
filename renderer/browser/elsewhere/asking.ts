/**
 * What Core knows of browsers elsewhere: the person's own with our extension, and those that the window watches.
 * The forms of the answers with grants and with sessions are assumed.
 */
import {
  readBrowserExtensionFrame,
  readBrowserExtensionHostList,
  readBrowserExtensionPairing,
  readBrowserExtensionTabGrant,
} from '../../../core-adapter/run-step-facts/browser/browserExtensionFacts.ts';
import {
  type BrowserSession,
  browserSessionBffPath,
  readBrowserSession,
  readBrowserSessionInputAnswer,
  readBrowserSessionSources,
} from '../../../core-adapter/run-step-facts/browser/browserSessionFacts.ts';
import { browserExtensionRoutes } from '../../../core-contracts/browser/extension.ts';
import type { BrowserViewerInput } from '../../../core-contracts/browser/viewerInput.ts';
import { record, rows } from '../../../shared/reading/read.ts';
import { part } from '../../page/answers.ts';
import { api, ask as askHere, isRefusal } from '../../state/bridge.ts';

const ask = (path: string, init?: { method: string; body?: unknown }) => api.browserElsewhere.request(path, init);
const { hosts, pairing, frame, tabGrants, revokeTabGrant } = browserExtensionRoutes;

/** Whether a browser of the person lends its tabs, as was last heard by whoever asked. */
export const lending = { heardAt: Number.NEGATIVE_INFINITY, isOn: false };
export async function extensionHosts() {
  const answer = await part(ask(hosts.path()), ({ payload }) => readBrowserExtensionHostList(payload));
  lending.heardAt = performance.now();
  lending.isOn = !isRefusal(answer) && answer.hosts.some(one => one.tabGrants && one.state !== 'revoked');
  return answer;
}
export const pairExtension = () =>
  part(ask(pairing.path(), { method: 'POST', body: {} }), ({ payload }) => readBrowserExtensionPairing(payload));
export const latestFrame = (browserHostId: string) =>
  part(ask(frame.path({ browserHostId })), ({ payload }) => readBrowserExtensionFrame(payload));

const readGrants = record({ grants: rows(value => readBrowserExtensionTabGrant(value) ?? undefined) });
export const grantsOf = (conversationId: string) =>
  part(ask(tabGrants.path({ conversationId })), ({ payload }) => readGrants(payload)?.grants);
export const endGrant = (browserGrantId: string) =>
  ask(revokeTabGrant.path({ browserGrantId }), { method: 'POST', body: {} });

const CLOCKS_DIFFER_MS = 5_000;
const readSessions = record({ sessions: rows(value => readBrowserSession(value) ?? undefined) });
const sessionPath = browserSessionBffPath;

/** Where a browser can be watched, without this very computer. */
export async function sessionSources() {
  const [sources, status] = await Promise.all([
    part(ask(sessionPath('sources')), ({ payload }) => readBrowserSessionSources(payload)),
    askHere(api.localRunner.getStatus()),
  ]);
  if (isRefusal(sources)) return sources;
  const own = isRefusal(status) ? null : status.device.nodeId;
  return { ...sources, desktops: sources.desktops.filter(({ nodeId }) => nodeId !== own) };
}
/** The browser in which a chat's run works elsewhere; null when there is none now. */
export const sessionOfChat = (chat: string) =>
  part(ask(sessionPath('sessions')), ({ payload }) => {
    const all = readSessions(payload)?.sessions.filter(one => one.conversationId === chat && one.closedAt === null);
    // The person may have opened one of their own there.
    const works = all?.findLast(one => one.tabs.some(tab => tab.controlledBy !== null));
    return all && { found: works ?? all.at(-1) ?? null };
  });
export const openSession = (of: { plane: 'cloud' | 'desktop'; nodeId: string | null; conversationId: string | null }) =>
  part(ask(sessionPath('sessions'), { method: 'POST', body: of }), ({ payload }) => readBrowserSession(payload));
/** What became of opening one without an answer: the newest that is there since; false for none. */
export async function openedSince(
  since: number,
  { nodeId, conversationId }: { nodeId: string | null; conversationId: string | null },
) {
  const all = await part(ask(sessionPath('sessions')), ({ payload }) => readSessions(payload)?.sessions);
  if (isRefusal(all)) return null;
  const isIt = (one: BrowserSession) =>
    one.closedAt === null &&
    one.conversationId === conversationId &&
    one.nodeId === nodeId &&
    // The clocks of Core and this computer differ by a little.
    Date.parse(one.createdAt) > since - CLOCKS_DIFFER_MS;
  return all.findLast(isIt) ?? false;
}
export const readSession = (sessionId: string) =>
  part(ask(sessionPath('session', { sessionId })), ({ payload }) => readBrowserSession(payload));
export const closeSession = (sessionId: string) => ask(sessionPath('session', { sessionId }), { method: 'DELETE' });

export const sendInput = (sessionId: string, batch: { tabId: string; seq: number; events: BrowserViewerInput[] }) =>
  part(ask(sessionPath('input', { sessionId }), { method: 'POST', body: batch }), ({ payload }) =>
    readBrowserSessionInputAnswer(payload),
  );
export const openTab = (sessionId: string) => ask(sessionPath('tabs', { sessionId }), { method: 'POST', body: {} });
export const showTab = (sessionId: string, tabId: string) =>
  ask(sessionPath('tab', { sessionId, tabId }), { method: 'POST', body: {} });
export const closeTab = (sessionId: string, tabId: string) =>
  ask(sessionPath('tab', { sessionId, tabId }), { method: 'DELETE' });
/** Lets the assistant go on in a page that the person took over. */
export const handBack = (sessionId: string, tabId: string) =>
  askHere(ask(sessionPath('handBack', { sessionId, tabId }), { method: 'POST', body: {} }));
export const navigate = (
  sessionId: string,
  tabId: string,
  to: { url: string } | { command: 'back' | 'forward' | 'reload' | 'stop' },
) => ask(sessionPath('navigate', { sessionId, tabId }), { method: 'POST', body: to });
