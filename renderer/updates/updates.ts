/** New pages and new versions, as the main process tells of them; and what it has to know of this page for them. */
import { every, pause, systemClock } from '../../shared/clock.ts';
import type { HotState, UpdateState } from '../../window-contract/requests/updates.ts';
import { onCovers } from '../design/covers.ts';
import { isBusy, watchWriting } from '../page/busy.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { conversations } from '../state/stores.ts';

const REPORT_EVERY_MS = 3_000;
const SETTLED_MS = 1_000;

export const pageUpdates = createStore<HotState>({ phase: 'builtin', active: null, pending: null, lastGood: null });
export const versions = createStore<UpdateState>({ channel: 'stable', currentVersion: api.version, phase: 'idle' });

export function startUpdates(): void {
  api.on('hot:state', pageUpdates.set);
  api.on('update:state', versions.set);
  void ask(api.hot.getState()).then(state => isRefusal(state) || pageUpdates.set(state));
  void ask(api.update.getState()).then(state => isRefusal(state) || versions.set(state));
  watchWriting(document);
  /** What the main process was told last. */
  let told = true;
  const report = () => {
    told = isBusy();
    void ask(api.hot.activity(told));
  };
  every(systemClock, REPORT_EVERY_MS, report);
  // At once when something begins that must not be disturbed.
  const begun = () => void (!told && isBusy() && report());
  addEventListener('input', () => queueMicrotask(begun), true);
  onCovers(begun);
  conversations.subscribe(begun);
}

/** Pages that were just renewed are taken back unless they say that they work: once the first parts had time to fail. */
export async function sayThatPagesWork(): Promise<void> {
  const nonce = await ask(api.hot.readyNonce());
  if (typeof nonce !== 'string' || nonce === '') return;
  await pause(systemClock, SETTLED_MS);
  if (!document.querySelector('[data-fault]')) await ask(api.hot.ready(nonce));
}

/** Whether a new version is known that did not come. Nobody has to hear of a check that failed, nor of what they stopped. */
export const isNotDownloaded = ({ phase, version, error }: UpdateState): boolean =>
  phase === 'error' && Boolean(version) && error !== 'update_check_failed';
