/** The updater of the finished application: a file of its own, loaded by packaged builds alone. */
import { autoUpdater, CancellationToken } from 'electron-updater';
import type { AppUpdater } from './fullUpdates.ts';

const quiet = { info() {}, warn() {}, error() {} };

/** `feed` is where the release files of the stable channel lie. */
export function openAppUpdater(feed: string) {
  autoUpdater.autoDownload = false;
  autoUpdater.autoInstallOnAppQuit = false;
  autoUpdater.allowPrerelease = false;
  // It names paths and addresses, and what fails is told by its events.
  autoUpdater.logger = quiet;
  autoUpdater.setFeedURL({ provider: 'generic', url: feed, channel: 'latest' });
  autoUpdater.channel = 'latest';
  // Choosing a channel allows it.
  autoUpdater.allowDowngrade = false;
  return {
    updater: autoUpdater as unknown as AppUpdater,
    createToken: () => new CancellationToken(),
  };
}
