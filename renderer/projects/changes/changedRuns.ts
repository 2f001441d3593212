/** What runs changed in the folders of this computer, read once for all answers that show it. */
import { type Clock, systemClock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { operationAnswer } from '../../page/operation.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';

interface Changed {
  folders: readonly LocalRunnerBindingSummary[];
  /** How many files each run changed, undone ones aside. */
  files: ReadonlyMap<string, number>;
}
/** Work in a folder tells of each change, and the whole list is read for it. */
const GATHER_MS = 2_000;

export function createChangedRuns({ localRunner }: Pick<WindowApi, 'localRunner'>, clock: Clock = systemClock) {
  const store = createStore<Changed>({ folders: [], files: new Map() });
  const changing = new Set<string>();

  async function load(rootId: string) {
    const runs = await ask(operationAnswer(localRunner.countChanges(rootId)));
    if (isRefusal(runs)) return;
    store.set(held => ({
      ...held,
      files: new Map([...held.files, ...runs.map(({ runId, files }) => [runId, files] as const)]),
    }));
  }
  function loadSoon(rootId: string) {
    if (changing.has(rootId)) return;
    changing.add(rootId);
    clock.after(GATHER_MS, () => {
      changing.delete(rootId);
      void load(rootId);
    });
  }
  function take(folders: readonly LocalRunnerBindingSummary[]) {
    const known = new Set(store.get().folders.map(({ rootId }) => rootId));
    store.set(held => ({ ...held, folders }));
    for (const { rootId } of folders) if (!known.has(rootId)) void load(rootId);
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    async reload() {
      const folders = await ask(localRunner.listBindings());
      if (!isRefusal(folders)) take(folders);
    },
    start(): () => void {
      const stops = [localRunner.onChanges(({ rootId }) => loadSoon(rootId)), localRunner.onBindings(take)];
      return () => {
        for (const stop of stops) stop();
      };
    },
  };
}
