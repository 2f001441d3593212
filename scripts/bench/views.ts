/** What ten views leave behind that were opened and closed again: processes, and memory of the whole application. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { type LaunchedApplication, launch } from '../../journeys/testing/launch.ts';
import { smallApplication } from '../../journeys/testing/smallApplication.ts';
import type { BenchResult } from '../bench.ts';
import { median } from '../timing.ts';

const VIEWS = 10;
const WARM_UP = 2;
const ROUNDS = 9;

const views = (name: string) =>
  JSON.stringify(pathToFileURL(join(import.meta.dirname, `../../main/shared/views/${name}.ts`)).href);

const application = () =>
  smallApplication({
    'main.mjs': `
      import { app, BrowserWindow, session, WebContentsView } from 'electron';
      import { hardenPartition } from ${views('hardenedPartition')};
      import { viewHostOf } from ${views('viewHost')};
      import { watchPage } from ${views('watchedPage')};
      app.whenReady().then(async () => {
        const window = new BrowserWindow({ width: 800, height: 600 });
        await window.loadURL('data:text/html,<title>Window</title>');
        const admits = () => true;
        const createSession = name => session.fromPartition(name);
        const partition = hardenPartition({ name: 'views', admits }, { createSession, isPackaged: true, log: console });
        const open = async () => {
          const view = new WebContentsView({ webPreferences: { session: partition.session } });
          const page = watchPage(view.webContents, {}, { isPackaged: true });
          view.setBounds({ x: 0, y: 0, width: 400, height: 300 });
          await view.webContents.loadURL('data:text/html,<script>kept = Array(1e6).fill(1)</script>');
          viewHostOf(window).addBrowserView(view);
          return page;
        };
        window.webContents.on('page-title-updated', async (_event, title) => {
          if (!title.startsWith('round')) return;
          const pages = await Promise.all(Array.from({ length: ${VIEWS} }, open));
          await Promise.all(pages.map(page => page.close()));
          await partition.wipe();
          console.log(title, 'closed');
        });
      });`,
  });

export async function run(): Promise<BenchResult[]> {
  await using running = await launch({ main: application() });
  const rounds: Taken[] = [];
  for (let round = 0; round < WARM_UP + ROUNDS; round++) {
    await running.page.evaluate(title => void (document.title = title), `round ${round}`);
    await running.waitForOutput(`round ${round} closed`);
    rounds.push(await settled(running));
  }
  const [before, ...after] = rounds.slice(WARM_UP - 1);
  const ratio = (part: keyof Taken) => median(after.slice(-3).map(taken => taken[part])) / before![part];
  const opened = VIEWS * ROUNDS;
  return [
    { name: `processes after / before ${opened} views, ${VIEWS} at a time`, ratio: ratio('processes'), aim: 1 },
    { name: 'memory after / before the same', ratio: ratio('memory'), aim: 1.1 },
  ];
}

interface Taken {
  processes: number;
  memory: number;
}

/** The browser ends its processes a little after their pages. */
async function settled(running: LaunchedApplication): Promise<Taken> {
  let last = takenBy(running);
  for (let still = 0; still < 5; ) {
    await new Promise(resolve => setTimeout(resolve, 200));
    const now = takenBy(running);
    still = now.processes === last.processes ? still + 1 : 0;
    last = now;
  }
  return last;
}

/** Of the main process and the browser. Only Linux tells; elsewhere nothing is found, and the ratios are no numbers. */
function takenBy({ folder }: LaunchedApplication): Taken {
  const found: { group: string | undefined; isNamed: boolean; memory: number }[] = [];
  for (const pid of readdirSync('/proc').filter(name => /^\d+$/.test(name))) {
    try {
      const group = readFileSync(`/proc/${pid}/stat`, 'latin1').split(') ').at(-1)?.split(' ')[2];
      const isNamed = readFileSync(`/proc/${pid}/cmdline`, 'latin1').includes(folder);
      const memory = Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'latin1'))?.[1] ?? 0);
      found.push({ group, isNamed, memory });
    } catch {
      // It has just ended, or it is nobody's business.
    }
  }
  // The processes of one browser are one group, and only the first of them names the folder.
  const groups = new Set(found.filter(({ isNamed }) => isNamed).map(({ group }) => group));
  const own = found.filter(({ group }) => groups.has(group));
  return { processes: own.length, memory: own.reduce((sum, { memory }) => sum + memory, 0) };
}
