/** The one place where views and their partitions come from the platform. */
import { app, session, type WebContents, WebContentsView } from 'electron';
import { logger } from '../platform/logger.ts';
import { createSandboxedChildView } from '../platform/sandboxPolicy.ts';
import { mainWindow } from '../processWide.wiring.ts';
import { hasOpened, keepsWriterIn, keysOf, onlyRead, showsSecret } from '../window/windowKeys.ts';
import { hardenPartition, type UntrustedPartition } from './hardenedPartition.ts';
import { followReading } from './onlyRead.ts';
import { createPlacedViews } from './placedViews.ts';
import { asksSecretIn, followUse, hasOpenedIn, keepsWriter } from './usedPage.ts';
import { viewHostOf } from './viewHost.ts';
import { type PageRules, watchPage } from './watchedPage.ts';

const log = logger.of('views');

/** The views that the main window's page keeps a place for. */
export const placedViews = createPlacedViews({
  enter(isBrought, key) {
    const window = mainWindow();
    return window !== null && keysOf(window).toView(isBrought, key);
  },
  leave() {
    const window = mainWindow();
    return window !== null && keysOf(window).fromView();
  },
  callBack(isAsked) {
    const window = mainWindow();
    if (window) keysOf(window).asksSecret(isAsked);
  },
  async showsSecret(hasCaret) {
    const window = mainWindow();
    const page = window && keysOf(window).inSight();
    return (page && (await showsSecret.get(page)?.(hasCaret))) ?? false;
  },
});
export const mainViewHost = () => viewHostOf(mainWindow());

/** Only what is kept on disk has a cache of requests. */
const createViewSession = (partition: string) =>
  session.fromPartition(partition, { cache: partition.startsWith('persist:') });

export const openPartition = (row: UntrustedPartition) =>
  hardenPartition(row, { createSession: createViewSession, isPackaged: app.isPackaged, log });

export type ViewPartition = ReturnType<typeof openPartition>;

/** What every page of others is denied beyond the hardened set. */
export const UNTRUSTED_PREFERENCES = {
  plugins: false,
  spellcheck: false,
  disableDialogs: true,
  safeDialogs: true,
  experimentalFeatures: false,
  autoplayPolicy: 'document-user-activation-required',
  // Each page that came would take the keys from wherever the person writes.
  focusOnNavigation: false,
} as const;

/** An empty view. `label` names it where its preferences are refused. */
export const createView = (preferences: Electron.WebPreferences, label: string): WebContentsView =>
  createSandboxedChildView(
    webPreferences => new WebContentsView({ webPreferences }),
    { ...UNTRUSTED_PREFERENCES, devTools: !app.isPackaged, ...preferences },
    label,
  );

function readNow(page: WebContents) {
  keepsWriterIn.set(page, () => keepsWriter(page));
  hasOpened.set(page, () => hasOpenedIn(page));
  showsSecret.set(page, hasCaret => asksSecretIn(page, hasCaret));
  return followUse(page, isRead => {
    const window = mainWindow();
    if (window) keysOf(window).reads(page, isRead);
  });
}

/** For pages in which one may write as well as read: their keys are for the chat while they are only read. */
export const shareKeys = (page: WebContents) => void onlyRead.set(page, readNow(page));

/** An empty view whose page is watched from its first moment. */
export function openView(preferences: Electron.WebPreferences, label: string, rules: PageRules) {
  const view = createView(preferences, label);
  return { view, page: watchPage(view.webContents, rules, { isPackaged: app.isPackaged }) };
}

type OpenView = typeof openView;

/** For what is made to be looked at. `isUsed`: the person does something else there right now. */
export const readViews =
  (isUsed?: () => boolean): OpenView =>
  (...asked) => {
    const opened = openView(...asked);
    const { page } = opened.page;
    followReading(page, readNow(page), isUsed);
    return opened;
  };

/** For a page that is still being written: whatever it will be, what is typed there would go with it. */
export const openUnfinishedView: OpenView = (...asked) => {
  const opened = openView(...asked);
  onlyRead.set(opened.page.page, () => ({ usesBlanks: true }));
  return opened;
};
