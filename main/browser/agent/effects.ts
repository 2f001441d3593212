/** How an input reaches a page, and what comes of it there. */
import { type Clock, pause } from '../../../shared/clock.ts';
import type { BrowserRuns, ExecutorHost } from './browserRuns.ts';
import { type Call, CallAborted, Failure, MAY_HAVE_COUNTED, NOT_DOWNLOADED, orNull, sleep } from './calls.ts';
import type { Echoes } from './echoes.ts';
import { EXECUTOR_FIXED_FUNCTIONS } from './fixedFunctions.ts';
import type { Navigation } from './navigation.ts';

const INPUT_SETTLES_MS = 300;
const LOADS_WITHIN_MS = 10_000;
const NOTED_WITHIN_MS = 2_000;
const IN_NEW_TAB = 'It opened a new tab of this task: see browser.tabs {"action":"list"}.';
const STILL_LOADS = 'It is still loading: use browser.wait with a time first.';
/** What a page wanted and did not get, by the notice that the person sees of it. */
const HELD: Readonly<Record<string, string>> = {
  navigation_blocked: 'The page stayed: this leads to an address that is not a public web page.',
  opened_in_preview: 'The page stayed: this leads to an address that is not a public web page.',
  download_blocked: NOT_DOWNLOADED,
  popup_blocked: 'No new tab was opened yet: the user is asked in the browser.',
};

const pathOf = (url = '') => url.split(/[?#]/)[0];

export interface EffectsOptions {
  runs: BrowserRuns;
  host: ExecutorHost;
  echoes: Echoes;
  waitLoaded: Navigation['waitLoaded'];
  clock: Clock;
}
export type Effects = ReturnType<typeof createEffects>;

export function createEffects({ runs, host, echoes, waitLoaded, clock }: EffectsOptions) {
  /** The page may go before it has answered, and the model would press or type once more. */
  async function send<T>(tabId: string, work: () => Promise<T>): Promise<T> {
    try {
      return await echoes.dispatch(tabId, work);
    } catch (error) {
      if (error instanceof CallAborted || error instanceof Failure) throw error;
      throw new Failure('cdp_unavailable', `The page did not answer. ${MAY_HAVE_COUNTED}`);
    }
  }

  /** Before an input that may set something off. */
  const lookBefore = ({ run }: Call, tabId: string) => ({
    url: host.executorTab(tabId)?.state.url,
    notices: new Set(host.executorTab(tabId)?.state.notices?.map(({ id }) => id)),
    tabs: host.groupTabs(run.conversationId).length,
  });

  return {
    send,
    lookBefore,

    /** What an input set off may be another page. Gives what the model would else take for done. */
    async settle(call: Call, tabId: string, before: ReturnType<typeof lookBefore>) {
      await sleep(call, clock, INPUT_SETTLES_MS);
      const isLoading = host.executorTab(tabId)?.state.loading ?? false;
      if (isLoading) await waitLoaded(call, tabId, LOADS_WITHIN_MS);
      const now = host.executorTab(tabId)?.state;
      // Filters and tabs write themselves into the address behind the path, and leave the page as it is.
      if (isLoading || pathOf(now?.url) !== pathOf(before.url)) runs.snapshots.delete(tabId);
      const held = now?.notices?.findLast(({ id, kind }) => !before.notices.has(id) && Object.hasOwn(HELD, kind));
      const isInNewTab = host.groupTabs(call.run.conversationId).length > before.tabs;
      const message = held ? HELD[held.kind] : isInNewTab ? IN_NEW_TAB : now?.loading ? STILL_LOADS : undefined;
      return message === undefined ? {} : { message };
    },

    /** What the assistant did itself makes nothing another thing. A page that goes elsewhere has nothing to remember. */
    async noteWork(tabId: string, run: (noteWork: string) => Promise<unknown>) {
      if (host.executorTab(tabId)?.state.loading) return;
      const seen = runs.snapshots.get(tabId);
      if (seen) seen.isWorkedOn = true;
      await Promise.race([orNull(run(EXECUTOR_FIXED_FUNCTIONS.noteWork)), pause(clock, NOTED_WITHIN_MS)]);
    },
  };
}
