import type { Connection, Session } from '../chromium/connection.ts';
import type { SurfaceHost } from './host.ts';
import type { SurfaceSettings } from './settings.ts';

// One of the browser's own pages: only a secure page reaches the clipboard, and this one needs no network.
const ADDRESS = 'chrome://version';

interface SystemPage {
  clipboard: NonNullable<SurfaceHost['clipboard']>;
  /** What this computer is really like, for a person who works on it. */
  readComputer(): Promise<Partial<SurfaceSettings>>;
}

/** A hidden page through which the browser gives what Node does not have: clipboard, colours and screen. */
export function systemPage(connection: Connection): SystemPage {
  let opened: Promise<Session> | undefined;

  async function run<Result>(expression: string): Promise<Result> {
    opened ??= open(connection);
    const session = await opened.catch(error => {
      opened = undefined;
      throw error;
    });
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as Result;
  }

  return {
    clipboard: {
      readText: () => run('navigator.clipboard.readText()'),
      writeText: text => run(`navigator.clipboard.writeText(${JSON.stringify(text)})`),
    },
    async readComputer() {
      const { dark, calm, scaleFactor, width, height, ...area } = await run<Computer>(`({
        dark: matchMedia('(prefers-color-scheme: dark)').matches,
        calm: matchMedia('(prefers-reduced-motion: reduce)').matches,
        scaleFactor: devicePixelRatio,
        width: screen.width,
        height: screen.height,
        x: screen.availLeft,
        y: screen.availTop,
        availWidth: screen.availWidth,
        availHeight: screen.availHeight,
      })`);
      const workArea = { x: area.x, y: area.y, width: area.availWidth, height: area.availHeight };
      return {
        systemDark: dark,
        reducedMotion: calm,
        displays: [{ id: 1, bounds: { x: 0, y: 0, width, height }, workArea, scaleFactor }],
      };
    },
  };
}

interface Computer {
  dark: boolean;
  calm: boolean;
  scaleFactor: number;
  width: number;
  height: number;
  x: number;
  y: number;
  availWidth: number;
  availHeight: number;
}

async function open(connection: Connection): Promise<Session> {
  const { browser } = connection;
  // In a context of its own, so that no other page gets its permissions.
  const { browserContextId } = await browser.send('Target.createBrowserContext', {});
  for (const name of ['clipboard-read', 'clipboard-write']) {
    await browser.send('Browser.setPermission', { permission: { name }, setting: 'granted', browserContextId });
  }
  const hidden = () =>
    browser.send('Target.createTarget', { url: ADDRESS, hidden: true, background: true, browserContextId });
  const { targetId } = await hidden().catch(async () => {
    // The browser hides a page only while it has a window.
    const window = { url: 'about:blank', newWindow: true, windowState: 'minimized', browserContextId } as const;
    const passing = await browser.send('Target.createTarget', window);
    return hidden().finally(() => browser.tell('Target.closeTarget', passing));
  });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const session = connection.session(sessionId);
  await session.send('Page.enable');
  const { frameTree } = await session.send('Page.getFrameTree');
  if (!frameTree.frame.url.startsWith(ADDRESS)) await session.once('Page.loadEventFired');
  // The clipboard answers only a page that has the focus.
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  return session;
}
