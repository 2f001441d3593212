/** The assistant's hands over one page, without the application around them: a press takes a moment here. */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { launch } from './launch.ts';
import { smallApplication } from './smallApplication.ts';

const agent = (name: string) =>
  JSON.stringify(pathToFileURL(join(import.meta.dirname, `../../main/browser/agent/${name}.ts`)).href);

const application = (url: string, timings: object) =>
  smallApplication({
    'main.mjs': `
      import { createServer } from 'node:http';
      import { app, BrowserWindow } from 'electron';
      import { createInAppBrowserExecutor } from ${agent('executor')};
      import { createTabDebuggers } from ${agent('tabDebuggers')};
      app.whenReady().then(async () => {
        const window = new BrowserWindow({ width: 900, height: 700 });
        const contents = window.webContents;
        const stateOf = () => ({
          tabId: 't', title: '', url: contents.getURL(), host: 'site', loading: contents.isLoading(), httpStatus: 200,
        });
        const host = {
          executorTab: () => ({ state: stateOf(), contents }), groupTabs: () => [stateOf()], setTabControl: () => true,
          adoptTab: () => true, onTabInput: () => () => {}, onPersonNavigates: () => () => {}, urlPolicy: () => undefined,
        };
        const executor = createInAppBrowserExecutor({
          host, debuggers: createTabDebuggers(), cursor: null, log: { info() {}, warn: console.log }, sendResume: async () => null,
          timings: ${JSON.stringify(timings)},
        });
        createServer(async (request, response) => {
          const parts = await Array.fromAsync(request);
          response.end(JSON.stringify(await executor.execute(JSON.parse(Buffer.concat(parts)))));
        }).listen(0, '127.0.0.1', function () { console.log('hands at ' + this.address().port + ' end') });
        await window.loadURL(${JSON.stringify(url)});
      });`,
  });

export async function openHands(url: string, timings = {}) {
  const running = await launch({ main: application(url, timings) });
  await running.waitForOutput(' end');
  const port = /hands at (\d+) end/.exec(running.output())![1];
  let calls = 0;
  return {
    page: await running.pageAt(url),
    output: () => running.output(),
    /** `confirmed` is the category that the person has allowed. What they were asked for is called by the same number. */
    async act(tool: string, args: object = {}, { call = ++calls, confirmed = '' } = {}): Promise<JsonRecord> {
      const confirmation = confirmed && { confirmation: { category: confirmed, by: 'user', approvalId: null } };
      const asked = { runId: 'r', groupId: 'c', label: 'x', toolCallId: `call ${call}`, ...confirmation };
      const body = JSON.stringify({ ...asked, tool: `browser.${tool}`, arguments: args });
      return (await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body })).json() as Promise<JsonRecord>;
    },
    nextCall: () => ++calls,
    /** The page goes elsewhere by itself. */
    async go(to: string) {
      const page = await running.pageAt(new URL(url).host);
      await page.protocol('Page.navigate', { url: to });
      return running.pageAt(to);
    },
    [Symbol.asyncDispose]: () => running.close(),
  };
}
