/** The built pages in a real browser, with a made-up main process: to look at them, and to test what only a browser shows. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { build } from 'vite';
import { desktopRendererCsp } from '../../main/shell/contentSecurityPolicy.ts';
import type { Session } from '../../stand-ins/electron/chromium/connection.ts';
import { findChromium } from '../../stand-ins/electron/chromium/find.ts';
import { launchChromium } from '../../stand-ins/electron/chromium/launch.ts';
import type { Step } from './scenes.ts';

const TYPES: Readonly<Record<string, string>> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' };
const KEY_CODES: Readonly<Record<string, number>> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
  F2: 113,
};
const WAIT_MS = 5_000;

export interface PageOptions {
  scene: string;
  language?: 'en' | 'zh';
  theme?: 'light' | 'dark';
  width?: number;
  height?: number;
}

/** With the same content policy as in the window. */
async function servePages() {
  const built = mkdtempSync(join(tmpdir(), 'pages-'));
  await build({
    configFile: false,
    logLevel: 'error',
    root: resolve(import.meta.dirname, '..'),
    base: './',
    build: {
      outDir: built,
      emptyOutDir: true,
      target: 'chrome140',
      minify: false,
      rolldownOptions: { input: resolve(import.meta.dirname, 'index.html') },
    },
  });
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url!, 'http://localhost');
    try {
      const bytes = readFileSync(join(built, pathname));
      response.writeHead(200, {
        'content-type': `${TYPES[extname(pathname)] ?? 'application/octet-stream'}; charset=utf-8`,
        'content-security-policy': desktopRendererCsp(true),
      });
      response.end(bytes);
    } catch {
      response.writeHead(pathname === '/favicon.ico' ? 204 : 404).end();
    }
  }).listen(0, '127.0.0.1');
  await new Promise(done => server.once('listening', done));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/testing/index.html`,
    close() {
      server.close();
      server.closeAllConnections();
      rmSync(built, { recursive: true, force: true });
    },
  };
}

export class Page {
  /** Errors and warnings of the page, in order. */
  readonly complaints: string[] = [];
  readonly session: Session;
  readonly close: () => Promise<unknown>;

  constructor(session: Session, close: () => Promise<unknown>) {
    this.session = session;
    this.close = close;
    session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) =>
      this.complaints.push(exception?.description ?? text),
    );
    session.on('Runtime.consoleAPICalled', ({ type, args }) => {
      if (type !== 'error' && type !== 'warning') return;
      this.complaints.push(args.map(one => one.value ?? one.description).join(' '));
    });
    session.on('Log.entryAdded', ({ entry }) => this.complaints.push(entry.text));
  }

  /** The value of an expression in the page. */
  async evaluate<T>(expression: string): Promise<T> {
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as T;
  }

  /** Waits until the expression holds; false when it never did. */
  async until(expression: string, ms = WAIT_MS): Promise<boolean> {
    const end = performance.now() + ms;
    while (performance.now() < end) {
      if (await this.evaluate<boolean>(`Boolean(${expression})`)) return true;
      await pause(20);
    }
    return false;
  }

  async picture(): Promise<Buffer> {
    const { data } = await this.session.send('Page.captureScreenshot', { format: 'png' });
    return Buffer.from(data, 'base64');
  }

  /** Answers false where there is nothing to click: a narrow window hides things. */
  async perform(step: Step): Promise<boolean> {
    if ('wait' in step) await pause(step.wait);
    else if ('emit' in step) await this.evaluate(`emit(...${JSON.stringify(step.emit)})`);
    else if ('answer' in step) {
      const [channel, given] = step.answer.map(one => JSON.stringify(one));
      await this.evaluate(`fake.answers[${channel}] = () => (${given})`);
    } else if ('type' in step) await this.session.send('Input.insertText', { text: step.type });
    else if ('online' in step) {
      const speed = { latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
      await this.session.send('Network.emulateNetworkConditions', { offline: !step.online, ...speed });
    } else if ('press' in step) await this.#press(step.press);
    else if ('click' in step) return this.#point(step.click, 'left');
    else if ('secondary' in step) return this.#point(step.secondary, 'right');
    else return this.#point(step.hover, null);
    // Two pictures later everything that it changed has been drawn.
    await this.evaluate('new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))');
    return true;
  }

  /** For tests: a step that finds nothing is a failure. */
  async performs(...steps: Step[]): Promise<void> {
    for (const step of steps) {
      if (!(await this.perform(step))) throw new Error(`Nothing is there for ${JSON.stringify(step)}.`);
    }
  }

  async #press(key: string) {
    const event = { key, code: key, windowsVirtualKeyCode: KEY_CODES[key] ?? key.toUpperCase().charCodeAt(0) };
    const text = key === 'Enter' ? { text: '\r' } : key.length === 1 ? { text: key } : {};
    await this.session.send('Input.dispatchKeyEvent', { type: 'keyDown', ...event, ...text });
    await this.session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
  }

  async #point(selector: string, button: 'left' | 'right' | null): Promise<boolean> {
    const element = `document.querySelector(${JSON.stringify(selector)})`;
    if (!(await this.until(element, 1_000))) return false;
    const place = await this.evaluate<{ x: number; y: number }>(
      `(() => { const at = ${element}.getBoundingClientRect(); return { x: at.x + at.width / 2, y: at.y + at.height / 2 } })()`,
    );
    await this.session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...place });
    if (!button) return true;
    const press = { ...place, button, clickCount: 1 };
    await this.session.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press });
    await this.session.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press });
    return this.perform({ wait: 0 });
  }
}

export async function openPages() {
  const program = findChromium();
  if (!program) throw new Error('No Chromium was found.');
  const pages = await servePages();
  const profile = mkdtempSync(join(tmpdir(), 'pages-profile-'));
  const chromium = launchChromium({ program, profile, headless: true, env: process.env, switches: ['--disable-gpu'] });
  const { browser } = chromium.connection;

  async function openUrl(
    url: string,
    { theme = 'light', width = 1000, height = 760 }: Omit<PageOptions, 'scene'> = {},
  ) {
    const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' });
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const session = chromium.connection.session(sessionId);
    const page = new Page(session, () => browser.send('Target.closeTarget', { targetId }));
    await Promise.all([
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      session.send('Network.enable'),
      session.send('Page.enable'),
    ]);
    await session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false });
    await session.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: theme }] });
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    const loaded = session.once('Page.loadEventFired');
    await session.send('Page.navigate', { url });
    await loaded;
    return page;
  }

  return {
    openUrl,
    /** A scene of `scenes.ts`, before its steps. */
    async open({ scene, language = 'en', ...rest }: PageOptions) {
      const page = await openUrl(`${pages.address}?${new URLSearchParams({ scene, language })}`, rest);
      await page.until(`document.querySelector('#root > *')`);
      return page;
    },
    async close() {
      await chromium.close();
      pages.close();
      rmSync(profile, { recursive: true, force: true });
    },
  };
}
