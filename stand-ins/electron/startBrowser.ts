import { join } from 'node:path';
import { findChromium } from './chromium/find.ts';
import { launchChromium } from './chromium/launch.ts';
import { runningChromium, setRunning } from './chromium/running.ts';
import { frameOwners } from './pages.ts';
import { answerRequests } from './requests.ts';
import { start } from './settings.ts';

/** Starts the browser once. Whoever needs it may speak at once: the line keeps what it cannot take yet. */
export function startBrowser(userDataFolder: string, onGone: () => void) {
  if (runningChromium()) return;
  const program = findChromium(start.env);
  if (!program) throw new Error('Chromium was not found. Install it, or name its program in CHROMIUM_PATH.');
  const chromium = launchChromium({
    program,
    profile: join(userDataFolder, 'Chromium'),
    headless: start.headless,
    env: start.env,
    switches: start.browserSwitches,
  });
  setRunning(chromium);
  process.once('exit', chromium.kill);
  void chromium.gone.then(onGone);

  const { browser } = chromium.connection;
  // Pages that a page of the application opened. They are closed before they load anything.
  const opened = new Set<string>();
  browser.on('Target.targetCreated', ({ targetInfo: { targetId, openerId, type } }) => {
    if (type !== 'page' || !openerId || !frameOwners.get(openerId)) return;
    opened.add(targetId);
    browser.tell('Target.closeTarget', { targetId });
  });
  browser.on('Target.targetInfoChanged', ({ targetInfo: { targetId, title, url } }) => {
    // A page without a title is called by its address.
    if (!url.endsWith(title)) frameOwners.get(targetId)?.contents.titleChanged(title);
  });
  browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    frameOwners.get(targetId)?.contents.crashed(status, errorCode);
  });
  browser.tell('Target.setDiscoverTargets', { discover: true });
  answerRequests(browser, frameId => opened.has(frameId)).catch(() => {});
}
