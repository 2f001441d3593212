/** Folders with permissions that the Runner follows no more: they wait for the person to look at them. */
import { policyWithoutRetiredItem } from '../../../core-contracts/runner/approvals/policyInventory.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { session } from '../../state/stores.ts';

const { localRunner } = api;
export const outdatedFolders = createStore<{ rootIds: readonly string[] }>({ rootIds: [] });

async function look(folders: readonly LocalRunnerBindingSummary[]) {
  const inventory = await ask(localRunner.getPolicyInventory());
  if (isRefusal(inventory)) return;
  const rootIds = folders.flatMap(({ rootId, policy }) => {
    const retired = inventory?.roots.find(one => one.rootId === rootId)?.retired ?? [];
    // Those that the person has taken back meanwhile count no more.
    return retired.some(item => policyWithoutRetiredItem(policy, item) !== null) ? [rootId] : [];
  });
  outdatedFolders.set(held => (held.rootIds.join() === rootIds.join() ? held : { rootIds }));
}
async function load() {
  const folders = await ask(localRunner.listBindings());
  if (!isRefusal(folders)) await look(folders);
}

localRunner.onBindings(folders => void look(folders));
// What no longer counts is known a moment after the folders.
localRunner.onStatus(({ lifecycle }) => void (lifecycle === 'running' && load()));
session.onSignedIn(() => void load());
