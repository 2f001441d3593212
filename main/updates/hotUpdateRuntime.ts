/** Binds the updates of the pages to the window: where they come from, when they may be put in place, and when to look. */
import { type Cancel, type Clock, every, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../shared/deadline.ts';
import { isRecord } from '../../shared/reading/read.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import { boundedUpdateFetch } from './boundedUpdateFetch.ts';
import { HotUpdateManager, type HotUpdateOptions } from './hotUpdateManager.ts';
import type { PageSource } from './pageFiles.ts';
import { SHELL_COMPATIBILITY } from './updateTrust.ts';
import { assertShellCompatibility, type CoreVersions } from './versions.ts';

const FIRST_CHECK_MS = 30_000;
const CHECK_EVERY_MS = 6 * 60 * 60_000;
const APPLY_EVERY_MS = 5_000;
/** What the page has said of itself counts for so long. */
const REPORT_COUNTS_MS = 10_000;
const HEALTH_MAX_BYTES = 128 * 1024;

export interface HotRuntimeOptions extends Pick<HotUpdateOptions, 'files' | 'trust' | 'shellVersion' | 'emit' | 'log'> {
  /** The address of Core's gateway. */
  gatewayUrl: string;
  builtIn: PageSource;
  /** The window's page, once there is one. */
  page(): { isUp(): boolean; reload(): Promise<void> } | null;
  /** Whether something goes on outside the page that a reload would disturb. */
  isBusy(): boolean;
  clock?: Clock;
}

export function createHotUpdateRuntime(options: HotRuntimeOptions) {
  const { gatewayUrl, builtIn, page, isBusy, trust, clock = systemClock } = options;
  /** Until when the page counts as idle. It counts as busy until it says otherwise, and goes on saying so. */
  let idleUntil: Deadline | null = null;
  let stops: Cancel[] = [];

  async function core(withinMs?: number): Promise<CoreVersions> {
    const answer = await boundedUpdateFetch(new URL('/health', gatewayUrl).href, HEALTH_MAX_BYTES, withinMs, clock);
    const health = JSON.parse(new TextDecoder().decode(answer)) as unknown;
    const { ok, version, contractVersion } = isRecord(health) ? health : {};
    if (ok !== true || typeof version !== 'string' || typeof contractVersion !== 'string')
      throw new Error('core_compatibility_unknown');
    assertShellCompatibility({ version, contractVersion }, SHELL_COMPATIBILITY);
    return { version, contractVersion };
  }

  const manager = new HotUpdateManager({
    ...options,
    core,
    idle: () => page()?.isUp() === true && timeLeft(clock, idleUntil) > 0 && !isBusy(),
    async reload() {
      // The next page has to say anew that nothing would be lost.
      idleUntil = null;
      await page()?.reload();
    },
    fetchBytes: (url, maxBytes) => boundedUpdateFetch(url, maxBytes, undefined, clock),
  });

  const activity = (isPageBusy: boolean) => {
    idleUntil = isPageBusy ? null : deadlineIn(clock, REPORT_COUNTS_MS);
  };

  return {
    manager,
    activity,
    /** With new pages in place, a file that they lack is missing: never that of the same name among the built-in ones. */
    pages: (async name => (manager.mounted() ? manager.resource(name) : builtIn(name))) satisfies PageSource,

    /** Begins to look for updates. */
    start() {
      if (trust === null) return;
      const check = () => void manager.check();
      stops = [
        clock.after(FIRST_CHECK_MS, check),
        every(clock, CHECK_EVERY_MS, check),
        every(clock, APPLY_EVERY_MS, () => void manager.applyWhenIdle().catch(() => {})),
      ];
    },
    stop() {
      for (const stop of stops.splice(0)) stop();
      manager.dispose();
    },

    handlers: {
      'hot:getState': manager.state,
      'hot:check': () => {
        void manager.check();
        return manager.state();
      },
      'hot:readyNonce': manager.nonce,
      'hot:ready': (_event, nonce) => manager.ready(nonce),
      'hot:activity': (_event, isPageBusy) => activity(isPageBusy ?? true),
      'hot:useBuiltin': () => manager.useBuiltin(),
    } satisfies RequestHandlers<unknown>,
  };
}
