/** Updates of the window's pages and of the whole application, as the shell starts them. */
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { app } from 'electron';
import type { UpdateChannel } from '../../window-contract/requests/updates.ts';
import { CORE_GATEWAY_BASE_URL } from '../shared/core-requests/coreAddresses.ts';
import { logger } from '../shared/platform/logger.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import { createFullUpdates } from './fullUpdates.ts';
import { createHotFiles } from './hotFiles.ts';
import { createHotUpdateRuntime, type HotRuntimeOptions } from './hotUpdateRuntime.ts';
import { createUnpackagedUpdater } from './unpackagedUpdater.ts';
import { UPDATE_SOURCE, updateTrust } from './updateTrust.ts';

/** Only a packaged application needs it, and then only once. */
const APP_UPDATER_FILE = join('app-updater', 'appUpdater.cjs');

export interface UpdatesOptions extends Pick<HotRuntimeOptions, 'builtIn' | 'page' | 'isBusy'> {
  /** The folder with `main`. */
  builtFolder: string;
  sendToRenderer(channel: string, data: unknown): void;
  /** Called before the application ends to be replaced: hands over what the page holds, and lets the window close. */
  prepareRestart(): Promise<void>;
  restart(): void;
}

export type Updates = ReturnType<typeof openUpdates>;

export function openUpdates(options: UpdatesOptions) {
  const { builtFolder, sendToRenderer, prepareRestart, restart } = options;
  const { isPackaged } = app;
  const currentVersion = app.getVersion();
  const trust = updateTrust(process.env, isPackaged);
  const log = logger.of('updates');

  const pages = createHotUpdateRuntime({
    ...options,
    files: createHotFiles(join(app.getPath('userData'), 'hot')),
    trust,
    shellVersion: currentVersion,
    gatewayUrl: CORE_GATEWAY_BASE_URL,
    emit: state => sendToRenderer('hot:state', state),
    log,
  });

  function openPlatformUpdater() {
    const { openAppUpdater } = createRequire(import.meta.url)(
      join(builtFolder, APP_UPDATER_FILE),
    ) as typeof import('./appUpdaterLibrary.ts');
    const opened = openAppUpdater(`${UPDATE_SOURCE}/desktop/stable`);
    const install = opened.updater.quitAndInstall.bind(opened.updater);
    opened.updater.quitAndInstall = (...how) => void prepareRestart().finally(() => install(...how));
    return opened;
  }
  const application = createFullUpdates({
    isPackaged,
    currentVersion,
    openUpdater() {
      if (isPackaged) return openPlatformUpdater();
      return trust && createUnpackagedUpdater({ trust, currentVersion, restart });
    },
    emit: state => sendToRenderer('update:state', state),
    log: logger.of('auto-updater'),
  });

  return {
    pages,
    handlers: { ...pages.handlers, ...application.handlers } satisfies Required<
      Pick<RequestHandlers<unknown>, UpdateChannel>
    >,
    start() {
      pages.start();
      application.wireAutoUpdater();
    },
    stop() {
      pages.stop();
      application.stop();
    },
  };
}
