/** What the assistant waits for in the browser: the outline of a page of 4,000 elements, and a press. */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { launch } from '../../journeys/testing/launch.ts';
import { smallApplication } from '../../journeys/testing/smallApplication.ts';
import type { BenchResult } from '../bench.ts';
import { median } from '../timing.ts';

const ELEMENTS = 4_000;
const WARM_UP = 3;
const ROUNDS = 9;
const PRESS_WITHIN_MS = 20;

const agent = (name: string) =>
  JSON.stringify(pathToFileURL(join(import.meta.dirname, `../../main/browser/agent/${name}.ts`)).href);

const rows = Array.from(
  { length: ELEMENTS / 4 },
  (_, at) => `<li><a href="#${at}">Row ${at}</a> <b>${at}</b><input></li>`,
);
const page = `<!doctype html><title>Rows</title><button onclick="0"><b>Press</b></button><ul>${rows.join('')}</ul>`;

/** The executor over one tab, without the application around it. */
const application = () =>
  smallApplication({
    'page.html': page,
    'main.mjs': `
      import { app, BrowserWindow, WebContentsView } from 'electron';
      import { createInAppBrowserExecutor } from ${agent('executor')};
      import { createTabDebuggers } from ${agent('tabDebuggers')};
      app.whenReady().then(async () => {
        const window = new BrowserWindow({ width: 900, height: 700 });
        await window.loadURL('data:text/html,<title>Window</title>');
        const view = new WebContentsView({});
        view.setBounds({ x: 0, y: 0, width: 800, height: 600 });
        window.contentView.addChildView(view);
        const contents = view.webContents;
        await contents.loadURL(new URL('page.html', import.meta.url).href);
        const state = { tabId: 't', title: 'Rows', url: 'https://rows.example.com/', loading: false, httpStatus: 200 };
        const host = {
          executorTab: () => ({ state, contents }), groupTabs: () => [state], setTabControl: () => true,
          adoptTab: () => true, onTabInput: () => () => {}, onPersonNavigates: () => () => {}, urlPolicy: () => undefined,
        };
        const debuggers = createTabDebuggers();
        let glidedFor = 0;
        // The page is looked at before the arrow sets out, and once more when it is there.
        const cursor = {
          async cursor() {
            const start = performance.now();
            await new Promise(resolve => setTimeout(resolve, 20));
            glidedFor = performance.now() - start;
          },
          clear() {}, shield() {}, onPointer: () => () => {},
        };
        const executor = createInAppBrowserExecutor({
          host, debuggers, cursor, log: { info() {}, warn: console.log }, sendResume: async () => null,
        });
        const act = (tool, args = {}) =>
          executor.execute({ runId: 'r', groupId: 'c', tool: 'browser.' + tool, arguments: args, label: 'x' });
        const timed = async work => {
          const start = performance.now();
          await work();
          return performance.now() - start;
        };
        console.log('page loaded');
        const first = await act('snapshot');
        console.log('page read');
        const protocol = debuggers.hold('t', 'bench', contents);
        const outlines = [];
        for (let round = 0; round < ${WARM_UP + ROUNDS}; round++) {
          const engine = await timed(() => protocol.sendCommand('Accessibility.getFullAXTree'));
          outlines.push((await timed(() => act('snapshot'))) / engine);
          console.log('outline ' + round);
        }
        await contents.executeJavaScript('addEventListener("mousedown", () => { pressedAt = Date.now() }, true)');
        const ref = /"Press" \\[ref=(e\\d+)/.exec(first.text)[1];
        const presses = [];
        for (let round = 0; round < ${WARM_UP + ROUNDS}; round++) {
          const decided = Date.now();
          await act('click', { element: 'Press', ref });
          presses.push((await contents.executeJavaScript('pressedAt')) - decided - glidedFor);
          console.log('press ' + round);
        }
        console.log('measured ' + JSON.stringify({ outlines, presses }) + ' end');
      });`,
  });

export async function run(): Promise<BenchResult[]> {
  await using running = await launch({ main: application() });
  for (const step of ['loaded', 'read']) await running.waitForOutput(`page ${step}\n`);
  for (const step of ['outline', 'press']) {
    for (let round = 0; round < WARM_UP + ROUNDS; round++) await running.waitForOutput(`${step} ${round}\n`);
  }
  await running.waitForOutput(' end');
  const measured = /measured (.*) end/.exec(running.output())![1]!;
  const { outlines, presses } = JSON.parse(measured) as { outlines: number[]; presses: number[] };
  return [
    {
      name: `outline of a page of ${ELEMENTS} elements / the engine's own accessibility tree`,
      ratio: median(outlines.slice(WARM_UP)),
      aim: 3,
    },
    {
      name: `a press in the page / ${PRESS_WITHIN_MS} ms`,
      ratio: median(presses.slice(WARM_UP)) / PRESS_WITHIN_MS,
      aim: 1,
    },
  ];
}
