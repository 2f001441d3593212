/** New versions of the whole application: the one owner of what is known of them. The platform's updater does the work. */

import { type Clock, every, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord } from '../../shared/reading/read.ts';
import type { UpdatePhase, UpdateState } from '../../window-contract/requests/updates.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';

const FIRST_CHECK_MS = 30_000;
const CHECK_EVERY_MS = 6 * 60 * 60_000;

export interface UpdaterEvents {
  'checking-for-update': [];
  'update-not-available': [];
  'update-available': [info: unknown];
  'download-progress': [progress: unknown];
  'update-downloaded': [info: unknown];
  error: [error: unknown];
}

/** What is used of the platform's updater. A failure comes both as an event and as a rejection. */
export interface AppUpdater {
  on<Name extends keyof UpdaterEvents>(event: Name, listener: (...args: UpdaterEvents[Name]) => void): unknown;
  checkForUpdates(): Promise<unknown>;
  downloadUpdate(token: CancelToken): Promise<unknown>;
  quitAndInstall(isSilent: boolean, startsAfterwards: boolean): void;
}
export interface CancelToken {
  cancel(): void;
}

/** Undefined takes a field away. */
type Changes = { [K in keyof UpdateState]?: UpdateState[K] | undefined };

export interface UpdateControllerOptions {
  updater: AppUpdater;
  currentVersion: string;
  createToken(): CancelToken;
  publish(state: UpdateState): void;
  clock?: Clock;
}

const versionOf = (info: unknown) =>
  isRecord(info) && ['string', 'number'].includes(typeof info['version']) ? String(info['version']) : '';
const figure = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);

export class DesktopUpdateController {
  readonly #options: UpdateControllerOptions;
  readonly #clock: Clock;
  #state: UpdateState;
  #checking: Promise<void> | null = null;
  #token: CancelToken | null = null;
  /** A cancelled download ends a while later. Until then the updater would take a new one for the old. */
  #ending: Promise<void> | null = null;
  #isWaiting = false;

  constructor(options: UpdateControllerOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    this.#state = { channel: 'stable', currentVersion: options.currentVersion, phase: 'idle' };
    this.#listen(options.updater);
  }

  state = (): UpdateState => ({ ...this.#state });

  check(): Promise<void> {
    this.#checking ??= this.#checkInner().finally(() => {
      this.#checking = null;
    });
    return this.#checking;
  }

  async download(): Promise<void> {
    if (this.#token || !this.#state.version || this.#is('downloaded')) return;
    const token = this.#options.createToken();
    this.#token = token;
    this.#change({ phase: 'downloading', percent: 0, transferred: undefined, total: undefined, error: undefined });
    this.#isWaiting = true;
    await this.#ending;
    this.#isWaiting = false;
    if (this.#token !== token) return;
    const run = this.#run(token);
    this.#ending = run;
    await run;
    if (this.#ending === run) this.#ending = null;
  }

  cancel(): void {
    const token = this.#token;
    if (!token || !this.#is('downloading')) return;
    this.#token = null;
    this.#change({ phase: 'cancelled' });
    token.cancel();
  }

  /** Quits, and starts the new version. */
  apply(): boolean {
    if (!this.#is('downloaded')) return false;
    this.#options.updater.quitAndInstall(false, true);
    return true;
  }

  async #run(token: CancelToken) {
    try {
      await this.#options.updater.downloadUpdate(token);
    } catch {
      if (this.#token === token) this.#change({ phase: 'error', error: 'update_download_failed' });
    }
    if (this.#token === token) this.#token = null;
  }

  async #checkInner() {
    if (this.#token || this.#is('downloaded')) return;
    this.#begins();
    try {
      await this.#options.updater.checkForUpdates();
    } catch {
      if (!this.#token && !this.#is('downloaded')) this.#change({ phase: 'error', error: 'update_check_failed' });
    }
  }

  #is = (phase: UpdatePhase) => this.#state.phase === phase;

  #begins() {
    this.#change({ phase: 'checking', checkedAt: new Date(this.#clock.now()).toISOString(), error: undefined });
  }

  #change(changes: Changes) {
    const next = Object.entries({ ...this.#state, ...changes }).filter(([, value]) => value !== undefined);
    this.#state = Object.fromEntries(next) as unknown as UpdateState;
    this.#options.publish(this.state());
  }

  #listen(updater: AppUpdater) {
    updater.on('checking-for-update', () => this.#begins());
    updater.on('update-not-available', () =>
      this.#change({ phase: 'up_to_date', version: undefined, percent: undefined }),
    );
    updater.on('update-available', info => {
      if (this.#token || this.#is('downloaded')) return;
      this.#change({ phase: 'available', version: versionOf(info), percent: 0 });
      void this.download();
    });
    updater.on('download-progress', progress => {
      if (!this.#is('downloading') || this.#isWaiting) return;
      const { percent, transferred, total } = isRecord(progress) ? progress : {};
      this.#change({
        percent: Math.min(100, Math.max(0, figure(percent))),
        transferred: figure(transferred),
        total: figure(total),
      });
    });
    updater.on('update-downloaded', info => {
      if (!this.#is('downloading') || this.#isWaiting) return;
      this.#change({ phase: 'downloaded', percent: 100, version: versionOf(info) || (this.#state.version ?? '') });
    });
    updater.on('error', () => {
      if (this.#is('cancelled') || this.#isWaiting) return;
      this.#change({ phase: 'error', error: 'update_source_or_download_failed' });
    });
  }
}

export interface FullUpdatesOptions {
  isPackaged: boolean;
  currentVersion: string;
  /** Null where there is none. It may fail. */
  openUpdater(): { updater: AppUpdater; createToken(): CancelToken } | null;
  emit(state: UpdateState): void;
  log: Pick<Log, 'warn'>;
  clock?: Clock;
}

export function createFullUpdates(options: FullUpdatesOptions) {
  const { isPackaged, currentVersion, openUpdater, emit, log, clock = systemClock } = options;
  let controller: DesktopUpdateController | null = null;
  let stops: (() => void)[] = [];

  const desktopUpdateState = (): UpdateState =>
    controller?.state() ?? { channel: 'stable', currentVersion, phase: isPackaged ? 'unavailable' : 'dev_build' };

  const updates = {
    desktopUpdateState,
    /** Called once: from now on it looks for new versions by itself. */
    wireAutoUpdater() {
      try {
        const opened = openUpdater();
        if (!opened) return;
        controller = new DesktopUpdateController({ ...opened, currentVersion, publish: emit, clock });
      } catch (error) {
        log.warn('Signed update runtime unavailable', error);
        return;
      }
      const check = () => void controller?.check();
      stops = [clock.after(FIRST_CHECK_MS, check), every(clock, CHECK_EVERY_MS, check)];
    },
    checkForUpdatesNow() {
      if (!controller) return { status: isPackaged ? ('unavailable' as const) : ('dev_build' as const) };
      void controller.check();
      return { status: 'checking' as const };
    },
    cancelUpdateDownload() {
      controller?.cancel();
      return desktopUpdateState();
    },
    retryUpdateDownload() {
      void controller?.download();
      return desktopUpdateState();
    },
    applyUpdateNow: () => controller?.apply() ?? false,
    stop() {
      for (const stop of stops.splice(0)) stop();
    },
  };
  return {
    ...updates,
    handlers: {
      'update:getState': desktopUpdateState,
      'update:check': updates.checkForUpdatesNow,
      'update:cancel': updates.cancelUpdateDownload,
      'update:retry': updates.retryUpdateDownload,
      'update:apply': updates.applyUpdateNow,
    } satisfies RequestHandlers<unknown>,
  };
}
