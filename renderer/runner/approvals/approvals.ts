/** What waits for the person on this computer, bound to the window's own stores. */
import { lazy } from 'react';
import { systemClock } from '../../../shared/clock.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { askingTab, browser, readBrowser } from '../../browser/browserStore.ts';
import { asks } from '../../page/asks.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { session, settings } from '../../state/stores.ts';
import { textIn } from '../../words/useWords.ts';
import { folderName } from '../folders/folderName.ts';
import { ApprovalFields } from './ApprovalFields.tsx';
import { createApprovalAsks, type Places } from './approvalAsks.ts';
import { createHeldAsks } from './heldAsks.ts';
import { createRunChats } from './runChats.ts';
import { createSandboxAsks } from './sandboxAsks.ts';

const HeldFacts = lazy(async () => ({ default: (await import('./HeldFacts.tsx')).HeldFacts }));

const language = () => settings.get().language;

const places: Places = {
  async folder(rootId) {
    const folders = await ask(api.localRunner.listBindings());
    const folder = isRefusal(folders) ? undefined : folders.find(one => one.rootId === rootId);
    return folder ? onOneLine(folderName(folder)) : null;
  },
  async tab(runId) {
    // The question may come before the news of its page.
    await readBrowser();
    return askingTab(browser.get(), runId)?.tabId ?? null;
  },
  host: tabId => browser.get().tabs.find(one => one.tabId === tabId)?.host ?? null,
  onHosts(changed) {
    const hosts = () =>
      browser
        .get()
        .tabs.map(({ tabId, controlled, host }) => `${tabId} ${host} ${controlled?.state === 'confirm'}`)
        .join('\n');
    let told = hosts();
    return browser.subscribe(() => {
      const now = hosts();
      if (now === told) return;
      told = now;
      changed();
    });
  },
};

export const chats = createRunChats(api);
export const approvals = createApprovalAsks({
  api,
  chats,
  asks,
  places,
  clock: systemClock,
  say: text => textIn(text, language()),
  Fields: ApprovalFields,
});
export const heldApprovals = createHeldAsks({ api, chats, asks, language, Fields: HeldFacts });
export const sandbox = createSandboxAsks({ api, chats, asks });

for (const store of [chats, approvals, heldApprovals, sandbox]) store.start();
session.onSignedIn(() => {
  void approvals.load();
  void heldApprovals.reload();
  void sandbox.load();
});
