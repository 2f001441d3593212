/** Where the assistant goes, and what it finds there. */

import { IN_APP_BROWSER_V1_LIMITS } from '../../../core-contracts/browser/actionRecords.ts';
import { evaluateBrowserUrl } from '../../../core-contracts/browser/browserUrlPolicy.ts';
import type { Clock } from '../../../shared/clock.ts';
import { cut } from '../../../shared/reading/values.ts';
import {
  browserPageFactsText,
  browserPageFactsWire,
  classifyBrowserPage,
  SUSPECT_PAGE_TITLE,
} from '../../../window-contract/browser/browserPageClass.ts';
import type { InAppBrowserOpenResult } from '../../../window-contract/browser/inAppBrowserContracts.ts';
import type { BrowserRuns, ExecutorHost } from './browserRuns.ts';
import { type ActionResult, type Call, CallRefused, Failure, NOT_DOWNLOADED, orNull, sleep } from './calls.ts';
import type { ShowCursor } from './cursor.ts';
import type { PageAccess } from './pageAccess.ts';

/** The top of the page, in the middle. */
export const NAVIGATION_CURSOR_POINT = Object.freeze({ x: 0.5, y: 0.03 });

/** The progress of a tab whose new page has begun to show. */
const COMMITTED = 0.5;
/** The engine tells of a file a moment after it has given up the load. */
const FILE_TOLD_WITHIN_MS = 300;
const NO_TABS = 'No tabs are open for this task.';
const NO_SUCH_TAB = 'No such tab of this task (browser.tabs {"action":"list"}).';

export interface NavigationOptions {
  runs: BrowserRuns;
  host: ExecutorHost;
  access: PageAccess;
  showCursor: ShowCursor;
  clock: Clock;
  timings: { navigationMs: number; pollMs: number };
  pageFactsSupported(): boolean;
}

const oneLine = (text: string, max: number) => cut(text.replace(/[\u0000-\u001f\u007f-\u009f\s]+/g, ' ').trim(), max);
const notPublic = (code: string | null) => `This address is not a public web page (${code ?? 'blocked'}).`;

function throwOpenFailure(code: string): never {
  if (code.startsWith('browser_url_')) throw new CallRefused('url_policy', notPublic(code));
  throw new Failure(code === 'browser_tab_limit' ? 'tab_limit' : 'navigation_failed');
}

export type Navigation = ReturnType<typeof createNavigation>;

export function createNavigation(options: NavigationOptions) {
  const { runs, host, access, showCursor, clock, timings, pageFactsSupported } = options;

  function admitted(url: string): string {
    const { verdict, url: normal, code } = evaluateBrowserUrl(url, { tier: 'vesk_driven', policy: host.urlPolicy() });
    if (verdict !== 'allow') throw new CallRefused('url_policy', notPublic(code));
    return normal ?? url;
  }

  function opened(result: InAppBrowserOpenResult): string {
    if (!result.ok) throwOpenFailure(result.code);
    if (result.tabId === null) throw new CallRefused('url_policy');
    return result.tabId;
  }

  const stateOf = (tabId: string) => host.executorTab(tabId)?.state ?? null;

  /** Ends without an error when its time is up: the page is then judged as it is. */
  async function waitLoaded(call: Call, tabId: string, maxMs = timings.navigationMs) {
    const until = clock.now() + maxMs;
    // A load begins later than the command that asks for it.
    do {
      await sleep(call, clock, timings.pollMs);
      const tab = stateOf(tabId);
      if (!tab) throw new Failure('tab_closed');
      if (!tab.loading) return;
    } while (clock.now() < until);
  }

  function afterLoad(call: Call, tabId: string): ActionResult {
    const tab = stateOf(tabId);
    const tabRef = runs.tabRef(call.run, tabId);
    if (!tab) return { outcome: 'failed', tabRef, reason: 'tab_closed' };
    if (tab.security === 'blocked') {
      const message = `The page went to an address that is not public (${tab.blockedCode ?? 'blocked'}).`;
      return { outcome: 'refused', tabRef, reason: 'url_policy', message };
    }
    if (tab.security === 'error') {
      return { outcome: 'failed', tabRef, reason: 'navigation_failed', message: tab.errorCode ?? 'load failed' };
    }
    // Nothing of it has come yet: what is shown is still the page before.
    if (tab.loading && tab.progress < COMMITTED) {
      // As long as it might still come, that one answers nothing.
      host.command(tabId, 'stop');
      return { outcome: 'failed', tabRef, reason: 'navigation_failed', message: 'The page did not answer in time.' };
    }
    runs.snapshots.delete(tabId);
    return runs.done(call, tabId);
  }

  /** Says so where the page is a refusal, a check or an error. An ordinary one leaves the result as it is. */
  async function withPageFacts(call: Call, tabId: string, result: ActionResult, known?: string): Promise<ActionResult> {
    if (result.outcome !== 'done') return result;
    const facts = await orNull(
      (async () => {
        const { httpStatus = null, title = '' } = stateOf(tabId) ?? {};
        const isSuspect = (httpStatus ?? 0) >= 400 || SUSPECT_PAGE_TITLE.test(title);
        if (known === undefined && !isSuspect) return null;
        const text = known ?? (await access.readText(access.cdpOf(call).cdp));
        return classifyBrowserPage({ httpStatus, title, text });
      })(),
    );
    const line = facts && browserPageFactsText(facts);
    if (!line) return result;
    const text = cut(result.text ? `${line}\n\n${result.text}` : line, IN_APP_BROWSER_V1_LIMITS.snapshotChars);
    return { ...result, text, ...(pageFactsSupported() && { page: browserPageFactsWire(facts) }) };
  }

  const toTop = (call: Call, tabId: string) =>
    showCursor(call, tabId, { kind: 'move', to: NAVIGATION_CURSOR_POINT, rect: null, direction: null });

  /** `before`: the tab as it was, if there was one. An address may lead to a file, which the person has to allow. */
  async function loaded(call: Call, tabId: string, before: ReturnType<typeof stateOf>): Promise<ActionResult> {
    await waitLoaded(call, tabId);
    const { url, title } = stateOf(tabId) ?? {};
    if (title === '' || url === before?.url) await sleep(call, clock, FILE_TOLD_WITHIN_MS);
    const known = new Set(before?.notices.map(({ id }) => id));
    const isFile = stateOf(tabId)?.notices.some(({ id, kind }) => kind === 'download_blocked' && !known.has(id));
    const came = afterLoad(call, tabId);
    return isFile && came.outcome === 'done' ? { ...came, message: NOT_DOWNLOADED } : came;
  }

  async function navigate(call: Call<'browser.navigate'>): Promise<ActionResult> {
    const url = admitted(call.args.url);
    const { run, request } = call;
    let tabId = runs.actingTab(call, false);
    const before = tabId === null ? null : stateOf(tabId);
    if (tabId === null) {
      tabId = opened(host.openTaskTab({ url, conversationId: run.conversationId }));
      runs.adopt(run, tabId);
      runs.mark(run, tabId, request.label);
      await toTop(call, tabId);
    } else {
      runs.mark(run, tabId, request.label);
      await toTop(call, tabId);
      await access.endIfHung(call, tabId);
      const went = host.navigateTask(tabId, url);
      if (!went.ok) throwOpenFailure(went.code);
    }
    return withPageFacts(call, tabId, await loaded(call, tabId, before));
  }

  async function history(call: Call, command: 'back' | 'forward' | 'reload'): Promise<ActionResult> {
    const tabId = runs.actingTab(call, true)!;
    const before = stateOf(tabId);
    runs.mark(call.run, tabId, call.request.label);
    await toTop(call, tabId);
    await access.endIfHung(call, tabId);
    if (!host.command(tabId, command)) {
      const reason = command === 'reload' ? 'reload_failed' : 'no_history';
      return { outcome: 'failed', tabRef: runs.tabRef(call.run, tabId), reason };
    }
    return withPageFacts(call, tabId, await loaded(call, tabId, before));
  }

  async function tabs(call: Call<'browser.tabs'>): Promise<ActionResult> {
    const { run, request, args } = call;
    const group = () => host.groupTabs(run.conversationId);
    const text = () =>
      group()
        .map(({ tabId, title, url }, at) => {
          const named = `${oneLine(title, 120) || '(untitled)'} — ${oneLine(url, 300) || 'about:blank'}`;
          return `${at}: ${named}${tabId === run.currentTabId ? ' [current]' : ''} (tabId ${tabId})`;
        })
        .join('\n') || NO_TABS;
    const listed = (tabId: string | undefined): ActionResult =>
      tabId === undefined
        ? { outcome: 'done', tabRef: null, url: null, title: null, text: NO_TABS }
        : runs.done(call, tabId, { text: text() });

    if (args.action === 'new') {
      const url = args.url === undefined ? '' : admitted(args.url);
      const tabId = opened(host.openTaskTab({ url, conversationId: run.conversationId }));
      runs.adopt(run, tabId);
      runs.mark(run, tabId, request.label);
      if (url === '') return listed(tabId);
      const came = await loaded(call, tabId, null);
      return came.outcome === 'done' ? { ...came, ...listed(tabId) } : came;
    }
    const all = group();
    if (args.action === 'list') {
      return listed(all.find(({ tabId }) => tabId === run.currentTabId)?.tabId ?? all.at(-1)?.tabId);
    }
    const found =
      args.tabId !== undefined
        ? all.find(({ tabId }) => tabId === args.tabId)
        : args.index !== undefined
          ? all[args.index]
          : all.find(({ tabId }) => tabId === run.currentTabId);
    if (!found && args.tabId !== undefined) throw new CallRefused('tab_not_controlled');
    if (!found) throw new Failure('tab_not_found', NO_SUCH_TAB);
    const { tabId } = found;
    if (args.action === 'select') {
      runs.adopt(run, tabId);
      host.activateTab(tabId);
      host.executorTab(tabId, { load: true });
      runs.mark(run, tabId, request.label);
      return listed(tabId);
    }
    runs.release(run, [tabId]);
    run.tabs.delete(tabId);
    if (run.currentTabId === tabId) run.currentTabId = null;
    host.closeTab(tabId);
    const last = group().at(-1)?.tabId;
    if (last !== undefined) runs.adopt(run, last);
    return listed(last);
  }

  return { navigate, history, tabs, waitLoaded, withPageFacts };
}
