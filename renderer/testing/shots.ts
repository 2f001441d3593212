// node renderer/testing/shots.ts FOLDER [SCENE…] [--only=dark,zh,900] [--sheet]
// Takes pictures of the scenes in both themes, both languages and three widths; `--sheet` puts those of a scene on one.

import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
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
import { type Step, scenes } from './scenes.ts';

const [folder = 'shots', ...rest] = process.argv.slice(2);
const only =
  rest
    .find(one => one.startsWith('--only='))
    ?.slice(7)
    .split(',') ?? [];
const asSheet = rest.includes('--sheet');
const named = rest.filter(one => !one.startsWith('--'));
const wanted = Object.keys(scenes).filter(name => named.length === 0 || named.some(one => name.startsWith(one)));

const HEIGHT = 760;
const variants = ['light', 'dark']
  .flatMap(theme => ['en', 'zh'].map(language => ({ theme, language })))
  .flatMap(variant => [480, 900, 1400].map(width => ({ ...variant, width })))
  .filter(({ theme, language, width }) => {
    const groups = [
      ['light', 'dark'],
      ['en', 'zh'],
      ['480', '900', '1400'],
    ];
    const own = [theme, language, String(width)];
    return groups.every((group, at) => !only.some(one => group.includes(one)) || only.includes(own[at]!));
  });

const built = mkdtempSync(join(tmpdir(), 'shots-'));
await build({
  configFile: false,
  logLevel: 'error',
  root: resolve(import.meta.dirname, '..'),
  base: './',
  build: {
    outDir: built,
    emptyOutDir: true,
    target: 'chrome140',
    rolldownOptions: { input: resolve(import.meta.dirname, 'index.html') },
  },
});

const TYPES: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' };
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
const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

const program = findChromium();
if (!program) throw new Error('No Chromium was found.');
const profile = mkdtempSync(join(tmpdir(), 'shots-profile-'));
const chromium = launchChromium({ program, profile, headless: true, env: process.env, switches: ['--disable-gpu'] });

async function evaluate<T>(page: Session, expression: string): Promise<T> {
  const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value as T;
}

/** Two pictures later everything that a step changed has been drawn. */
const drawn = (page: Session) =>
  evaluate(page, 'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))');

async function point(page: Session, selector: string) {
  for (let tries = 0; tries < 40; tries++) {
    const place = await evaluate<{ x: number; y: number } | null>(
      page,
      `(() => { const at = document.querySelector(${JSON.stringify(selector)})?.getBoundingClientRect();
        return at && { x: at.x + at.width / 2, y: at.y + at.height / 2 }; })()`,
    );
    if (place) return place;
    await pause(25);
  }
  return null;
}

const KEYS: Record<string, number> = { Enter: 13, Escape: 27, Tab: 9, ArrowDown: 40, ArrowUp: 38, F2: 113, Delete: 46 };

async function perform(page: Session, step: Step) {
  if ('wait' in step) return pause(step.wait);
  if ('emit' in step) return evaluate(page, `emit(...${JSON.stringify(step.emit)})`);
  if ('type' in step) return page.send('Input.insertText', { text: step.type });
  if ('press' in step) {
    const key = { key: step.press, windowsVirtualKeyCode: KEYS[step.press] ?? 0 };
    const text = step.press === 'Enter' ? { text: '\r' } : {};
    await page.send('Input.dispatchKeyEvent', { type: 'keyDown', ...key, ...text });
    return page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  }
  const selector = 'click' in step ? step.click : 'hover' in step ? step.hover : step.secondary;
  const place = await point(page, selector);
  // What a narrow window hides cannot be clicked there.
  if (!place) return console.warn(`  nothing there: ${selector}`);
  await page.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...place });
  if ('hover' in step) return;
  const press = { ...place, button: 'click' in step ? 'left' : 'right', clickCount: 1 } as const;
  await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press });
  await page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press });
}

async function openPage(url: string, width: number, height: number, theme = 'light') {
  const { targetId } = await chromium.connection.browser.send('Target.createTarget', { url: 'about:blank' });
  const { sessionId } = await chromium.connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
  const page = chromium.connection.session(sessionId);
  page.on('Runtime.exceptionThrown', ({ exceptionDetails }) =>
    console.error('  ', exceptionDetails.exception?.description ?? exceptionDetails.text),
  );
  page.on('Runtime.consoleAPICalled', ({ type, args }) => {
    if (type === 'error' || type === 'warning') console.error('  ', ...args.map(one => one.value ?? one.description));
  });
  page.on('Log.entryAdded', ({ entry }) => console.error('  ', entry.text));
  await page.send('Runtime.enable');
  await page.send('Log.enable');
  await page.send('Page.enable');
  await page.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false });
  await page.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value: theme }] });
  await page.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  const loaded = page.once('Page.loadEventFired');
  await page.send('Page.navigate', { url });
  await loaded;
  return { page, close: () => chromium.connection.browser.send('Target.closeTarget', { targetId }) };
}

async function picture(page: Session) {
  const { data } = await page.send('Page.captureScreenshot', { format: 'png' });
  return Buffer.from(data, 'base64');
}

try {
  mkdirSync(folder, { recursive: true });
  for (const name of wanted) {
    console.log(name);
    const taken = await Promise.all(
      variants.map(async ({ theme, language, width }) => {
        const url = `${origin}/testing/index.html?${new URLSearchParams({ scene: name, language })}`;
        const { page, close } = await openPage(url, width, HEIGHT, theme);
        await pause(150);
        for (const step of scenes[name]!.steps ?? []) {
          await perform(page, step);
          await drawn(page);
        }
        await pause(250);
        const png = await picture(page);
        await close();
        return { title: `${language}-${theme}-${width}`, png, width };
      }),
    );
    for (const { title, png } of asSheet ? [] : taken) writeFileSync(join(folder, `${name}-${title}.png`), png);
    if (!asSheet) continue;
    const images = taken.map(
      ({ png, width }) => `<img width=${width} src="data:image/png;base64,${png.toString('base64')}">`,
    );
    const widths = [...new Set(taken.map(({ width }) => width))];
    const across = widths.reduce((sum, width) => sum + width + 8, 0);
    const down = (taken.length / widths.length) * (HEIGHT + 8);
    const { page, close } = await openPage('about:blank', across, down);
    const html = `<body style="margin:0;display:flex;flex-wrap:wrap;gap:8px;background:#888">${images.join('')}`;
    await page.send('Page.setDocumentContent', {
      frameId: (await page.send('Page.getFrameTree')).frameTree.frame.id,
      html,
    });
    await pause(100);
    writeFileSync(join(folder, `${name}.png`), await picture(page));
    await close();
  }
} finally {
  await chromium.close();
  server.close();
  for (const one of [built, profile]) rmSync(one, { recursive: true, force: true });
}
