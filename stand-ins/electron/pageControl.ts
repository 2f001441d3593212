import { app } from './app.ts';
import type { Command } from './chromium/connection.ts';
import { type Click, clickAt, clickBy, patience, pressKeys, typeText } from './page/input.ts';
import { pages } from './page/pages.ts';
import { platformEvent } from './session/emitter.ts';
import { WindowPage } from './views/windowPage.ts';
import type { WebContents } from './webContents.ts';
import { windows } from './windows.ts';

const isLoaded = (page: WebContents) => !page.isLoading() && page.getURL() !== '';

function pageOf(id: number): WebContents {
  const page = pages.get(id);
  if (!page) throw new Error(`The page ${id} has gone.`);
  return page;
}

/** What a test in another process does with the pages of the application. */
export const pageControl = {
  pages: () => pages.all().map(page => ({ id: page.id, url: page.getURL(), title: page.getTitle() })),

  /** Waits for a loaded page whose address holds this text. */
  async loadedPage(inAddress = '', withinMs = 60_000): Promise<number> {
    const until = Date.now() + withinMs;
    for (;;) {
      const found = pages.all().find(page => isLoaded(page) && page.getURL().includes(inAddress));
      if (found) return found.id;
      if (Date.now() > until) {
        const there = pages.all().map(page => page.getURL() || '(empty)');
        throw new Error(
          `No page ${inAddress} was loaded within ${withinMs} ms. There is: ${there.join(', ') || 'none'}`,
        );
      }
      await new Promise(resolve => setTimeout(resolve, 10));
    }
  },

  /** Speaks the browser's own protocol with a page. */
  async protocol(id: number, method: string, params?: object | null): Promise<unknown> {
    const page = pageOf(id);
    const session = await page.opened;
    if (params && 'files' in params) await page.mainFrame.line?.announceFiles(params.files as string[]);
    return session.send(method as Command, params as never);
  },

  click: (id: number, click: Click) => clickAt(pageOf(id), click),
  /** As a person clicks into the window: whatever lies on top there gets it. */
  async clickWindow(click: Click) {
    const session = await WindowPage.front();
    // Nobody clicks before the window is drawn as it is now, and until then the browser would miss what moved.
    const expression = 'new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(() => drawn())))';
    await session.send('Runtime.evaluate', { expression, awaitPromise: true });
    await clickBy(event => session.send('Input.dispatchMouseEvent', event), click);
  },
  /** The window with all its views, as a PNG file in base64. */
  async windowPicture(): Promise<string> {
    const session = await WindowPage.front();
    return (await session.send('Page.captureScreenshot', { format: 'png' })).data;
  },
  press: (id: number, keys: string) => pressKeys(pageOf(id), keys),
  type: (id: number, text: string) => typeText(pageOf(id), text),

  /** The person goes to another program, and comes back. */
  leaveWindow: () => windows.focused()?.blur(),
  comeBack: () => windows.focusNext(),

  /** Windows shuts down. True when it waits for the application, as it does for none without a window in sight. */
  endSession(): boolean {
    const events = windows.all().map(window => {
      const event = platformEvent();
      window.emit('query-session-end', event);
      return event;
    });
    return events.some(event => event.defaultPrevented) && windows.all().some(window => window.isVisible());
  },

  /** The page's site asks who the person is, and the computer holds this certificate. Gives what the site learns. */
  askForCertificate(id: number, subjectName: string): Promise<string | null> {
    const page = pageOf(id);
    const held = { subjectName } as Electron.Certificate;
    return new Promise(resolve => {
      const event = platformEvent();
      const answer = (chosen?: Electron.Certificate) => resolve(chosen?.subjectName ?? null);
      app.emit('select-client-certificate', event, page, page.getURL(), [held], answer);
      if (!event.defaultPrevented) answer(held);
    });
  },

  setHangPatience: (ms: number) => void (patience.hangAfterMs = ms),
  crash: (id: number) => pageOf(id).forcefullyCrashRenderer(),
  quit: () => app.quit(),
};
