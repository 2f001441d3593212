/** The built pages in a real browser, with a made-up main process: to look at them, and to test what only a browser shows. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { extname, join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { build } from 'vite';
import { Page } from '../../journeys/testing/page.ts';
import { desktopRendererCsp } from '../../main/shell/contentSecurityPolicy.ts';
import type { Command, Session } from '../../stand-ins/electron/chromium/connection.ts';
import { findChromium } from '../../stand-ins/electron/chromium/find.ts';
import { launchChromium } from '../../stand-ins/electron/chromium/launch.ts';
import { type Click, clickAt, pressKeys, typeText } from '../../stand-ins/electron/page/input.ts';
import type { WebContents } from '../../stand-ins/electron/webContents.ts';
import type { WindowChannel, WindowChannels } from '../../window-contract/channels.ts';
import type { EventPayload } from '../../window-contract/eventPayloads.ts';
import type { RendererEventChannel } from '../../window-contract/events.ts';
import type { Answer } from '../../window-contract/requests/request.ts';
import type { Step } from './scenes.ts';

const TYPES: Readonly<Record<string, string>> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' };
export interface PageOptions {
  scene: string;
  language?: 'en' | 'zh';
  theme?: 'light' | 'dark';
  /** Another one than the scene has. */
  platform?: NodeJS.Platform;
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
  const held = new Map<string, Promise<boolean>>();
  const server = createServer(async (request, response) => {
    const { pathname } = new URL(request.url!, 'http://localhost');
    const isThere = await [...held].find(([name]) => pathname.includes(`/${name}-`))?.[1];
    try {
      if (isThere === false) throw new Error('It is to be missing.');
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
    /** Part of the script, such as `features`, comes only once it is let go: `true`, or never: `false`. */
    hold(part: string): (isThere: boolean) => void {
      const { promise, resolve } = Promise.withResolvers<boolean>();
      held.set(part, promise);
      return resolve;
    },
    close() {
      server.close();
      server.closeAllConnections();
      rmSync(built, { recursive: true, force: true });
    },
  };
}

/** What drives the pages of the whole application drives a single one, too. */
function controlOf(session: Session) {
  const contents = {
    opened: Promise.resolve(session),
    emit: () => false,
    place: { typedInto: async () => {} },
  } as unknown as WebContents;
  return {
    protocol: (_id: number, method: Command, params: never) => session.send(method, params),
    click: (_id: number, click: Click) => clickAt(contents, click),
    press: (_id: number, keys: string) => pressKeys(contents, keys),
    type: (_id: number, text: string) => typeText(contents, text),
  } as unknown as ConstructorParameters<typeof Page>[0];
}

export class ScenePage extends Page {
  /** Errors and warnings of the page, in order. */
  readonly complaints: string[] = [];
  readonly close: () => Promise<unknown>;

  constructor(session: Session, close: () => Promise<unknown>) {
    super(controlOf(session), 0);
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

  /** What the page has asked the main process on this channel, as lists of arguments. */
  asked = async (channel: string): Promise<unknown[][]> =>
    (await this.evaluate(() => fake.asked)).filter(([name]) => name === channel).map(([, ...args]) => args);

  /** What the main process answers from now on. */
  answer = <C extends WindowChannel>(channel: C, given: Answer<WindowChannels[C]>) =>
    this.evaluate((name, value) => Object.assign(fake.answers, { [name]: () => value }), channel, given);

  emit = <C extends RendererEventChannel>(channel: C, payload: EventPayload<C>) =>
    this.evaluate((name, value) => fake.emit(name as RendererEventChannel, value), channel as string, payload);

  /** Waits until all that has changed is drawn, and gives the time by the page's own clock. */
  drawn = (): Promise<number> =>
    this.evaluate(async () => {
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
      return performance.timeOrigin + performance.now();
    });

  /** The resting pointer is pressed at this moment of the page's clock, however slow the computer is. */
  async pressAt(moment: number, { x, y }: { x: number; y: number }, clickCount = 1) {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const timestamp = moment / 1_000;
      await this.protocol('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount, timestamp });
    }
  }

  /** The network of the computer goes, or comes back. */
  async setOnline(isOnline: boolean) {
    const speed = { latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
    await this.protocol('Network.emulateNetworkConditions', { offline: !isOnline, ...speed });
  }

  /** A step of a scene. False where there is nothing to click: a narrow window hides things. */
  async perform(step: Step): Promise<boolean> {
    const selector = 'click' in step ? step.click : 'hover' in step ? step.hover : null;
    if (selector && !(await this.#finds(selector))) return false;
    if ('click' in step) await this.click(step.click);
    else if ('hover' in step) await this.#hover(step.hover);
    else if ('type' in step) await this.type(step.type);
    else if ('press' in step) await this.press(step.press);
    else if ('emit' in step) await this.emit(step.emit[0] as RendererEventChannel, step.emit[1]);
    else if ('answer' in step) await this.answer(step.answer[0] as WindowChannel, step.answer[1]);
    else if ('online' in step) await this.setOnline(step.online);
    else await pause(step.wait);
    // Two pictures later everything that it changed has been drawn.
    await this.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))));
    return true;
  }

  async #finds(selector: string): Promise<boolean> {
    for (let tries = 0; tries < 40; tries++) {
      if (await this.evaluate(wanted => document.querySelector(wanted) !== null, selector)) return true;
      await pause(25);
    }
    return false;
  }

  async #hover(selector: string) {
    const place = await this.evaluate(wanted => {
      const { x, y, width, height } = document.querySelector(wanted)!.getBoundingClientRect();
      return { x: x + width / 2, y: y + height / 2 };
    }, selector);
    await this.protocol('Input.dispatchMouseEvent', { type: 'mouseMoved', ...place });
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
    // What one page keeps must not reach another one that is open at the same time.
    const { browserContextId } = await browser.send('Target.createBrowserContext');
    const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', browserContextId });
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const session = chromium.connection.session(sessionId);
    const page = new ScenePage(session, () => browser.send('Target.disposeBrowserContext', { browserContextId }));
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
    hold: pages.hold,
    /** A scene of `scenes.ts`, before its steps. */
    async open({ scene, language = 'en', platform, ...rest }: PageOptions) {
      const asked = new URLSearchParams({ scene, language, ...(platform && { platform }) });
      const page = await openUrl(`${pages.address}?${asked}`, rest);
      await page.waitFor(() => document.querySelector('#root > *') !== null);
      return page;
    },
    async close() {
      await chromium.close();
      pages.close();
      rmSync(profile, { recursive: true, force: true });
    },
  };
}
