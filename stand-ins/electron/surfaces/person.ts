import type { Connection } from '../chromium/connection.ts';
import type { OwnPage, Person } from './host.ts';
import { nativeTheme } from './nativeTheme.ts';
import { BINDING, RESPONSE } from './pages/ownPage.ts';

// The browser draws its own bars into the height that it is asked for.
const BARS_HEIGHT = 90;

/** Lets the person before this browser answer what the system's own boxes and menus would ask. */
export function personAt(connection: Connection): Person {
  const { browser } = connection;
  let browsing: Promise<{ browserContextId: string }> | undefined;

  async function openWindow({ width, height }: OwnPage) {
    const { targetId } = await browser.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
      width,
      height: height + BARS_HEIGHT,
    });
    return { targetId, close: () => browser.tell('Target.closeTarget', { targetId }) };
  }

  return {
    async ask(page, signal) {
      const { targetId, close } = await (page.over?.cover() ?? openWindow(page));
      signal.addEventListener('abort', close, { once: true });
      try {
        if (signal.aborted) return null;
        return await answerOf(connection, targetId, page);
      } finally {
        signal.removeEventListener('abort', close);
        close();
      }
    },

    /** What is opened outside the application shares no cookies with it. */
    async openAddress(url) {
      browsing ??= browser.send('Target.createBrowserContext', {});
      const { browserContextId } = await browsing;
      await browser.send('Target.createTarget', { url, browserContextId, newWindow: true });
    },
  };
}

async function answerOf(connection: Connection, targetId: string, page: OwnPage): Promise<unknown> {
  const { sessionId } = await connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
  const session = connection.session(sessionId);
  const answered = new Promise<unknown>(resolve => {
    session.onEnd(() => resolve(null));
    session.on('Runtime.bindingCalled', async ({ payload }) => {
      const { answer, id, request } = JSON.parse(payload) as { answer?: unknown; id?: number; request?: unknown };
      if (id === undefined) return resolve(answer ?? null);
      const response = JSON.stringify([id, (await page.respond?.(request)) ?? null]);
      session.tell('Runtime.evaluate', { expression: `${RESPONSE}(...${response})` });
    });
  });
  const colours = nativeTheme.shouldUseDarkColors ? 'dark' : 'light';
  if (nativeTheme.themeSource !== 'system') {
    session.tell('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: colours }] });
  }
  if (page.over) {
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } });
  }
  await session.send('Runtime.enable');
  await session.send('Runtime.addBinding', { name: BINDING });
  // Content set through the protocol would not run its script.
  const html = JSON.stringify(page.html);
  await session.send('Runtime.evaluate', { expression: `document.open(); document.write(${html}); document.close()` });
  return answered;
}
