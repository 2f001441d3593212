import { runningChromium, setRunning } from './chromium/running.ts';
import { takeBrowser } from './earlyStart.ts';
import { answerDownloads } from './page/downloads.ts';
import { frameOwners, pages } from './page/pages.ts';
import { answerRequests } from './page/requests.ts';
import { hasPerson, start } from './session/settings.ts';
import { userAgent } from './session/userAgent.ts';
import { connectBrowser } from './surfaces/browser.ts';
import { nativeTheme } from './surfaces/nativeTheme.ts';

let firstWindow: Promise<string> | null = null;

/** The one window without the browser's own bars, for whoever asks first. */
export function takeFirstWindow(): Promise<string> | null {
  const taken = firstWindow;
  firstWindow = null;
  return taken;
}

/** Starts the browser once. Whoever needs it may speak at once: the line keeps what it cannot take yet. */
export function startBrowser(userDataFolder: string, onGone: () => void) {
  if (runningChromium()) return;
  const chromium = takeBrowser(userDataFolder);
  setRunning(chromium);
  process.once('exit', () => {
    const trouble = chromium.trouble();
    if (trouble !== null) {
      console.error(`The browser ended, and the application with it. ${trouble}`);
      process.exitCode = 1;
    }
    chromium.kill();
  });
  void chromium.gone.then(onGone);

  const { browser } = chromium.connection;
  // Pages that a page of the application opened. They are closed before they load anything.
  const opened = new Set<string>();
  if (!start.headless) {
    firstWindow = new Promise(resolve => {
      const stop = browser.on('Target.targetCreated', ({ targetInfo: { type, targetId } }) => {
        if (type !== 'page') return;
        stop();
        resolve(targetId);
      });
    });
  }
  browser.on('Target.targetCreated', ({ targetInfo: { targetId, openerId, type } }) => {
    if (type !== 'page' || !openerId || !frameOwners.get(openerId)) return;
    opened.add(targetId);
    browser.tell('Target.closeTarget', { targetId });
  });
  browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    const { contents, frame } = frameOwners.get(targetId) ?? {};
    // A frame can have a process of its own, which ends without that of the page.
    if (contents && frame === contents.mainFrame) contents.crashed(status, errorCode);
  });
  browser.tell('Target.setDiscoverTargets', { discover: true });
  // The first page needs it.
  userAgent().catch(() => {});
  answerRequests(browser, frameId => opened.has(frameId)).catch(() => {});
  answerDownloads(browser);
  nativeTheme.on('updated', () => {
    for (const page of pages.all()) page.followTheme();
  });
  connectBrowser(chromium.connection, { hasPerson: hasPerson() }).catch(() => {});
}
