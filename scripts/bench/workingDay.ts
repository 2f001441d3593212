/** What a working day leaves in the application: 300 runs in 50 conversations, with files, pages, previews and shells. */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setUpDesk } from '../../journeys/testing/desk.ts';
import type { LaunchedApplication } from '../../journeys/testing/launch.ts';
import {
  addFiles,
  closeView,
  decide,
  openResult,
  openShell,
  say,
  signIn,
  wholeAnswer,
} from '../../journeys/testing/person.ts';
import { openFerrySite } from '../../stand-ins/sites/ferry.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { BenchResult } from '../bench.ts';

declare const veskBrell: WindowApi;

const CONVERSATIONS = 50;

export async function run(): Promise<BenchResult[]> {
  await using desk = await setUpDesk();
  const ferry = await openFerrySite();
  try {
    await using application = await desk.start({ sites: { 'ferry.example.com': ferry.port } });
    const { page } = application;
    await signIn(page, desk.core.people.user);
    const folder = join(desk.folder, 'home', 'site');
    mkdirSync(folder, { recursive: true });
    const notes = join(folder, 'notes.txt');
    writeFileSync(notes, 'Where the plants stand\n'.repeat(500));
    await openShell(application, folder);

    const held: Held[] = [];
    for (let number = 1; number <= CONVERSATIONS; number++) {
      await conversation(application, { number, notes });
      if (number === CONVERSATIONS / 10 || number === CONVERSATIONS) held.push(await holds(application));
    }
    const [first, last] = held as [Held, Held];
    const ratio = (part: keyof Held) => last[part] / first[part];
    const runs = CONVERSATIONS * 6;
    return [
      { name: `main process after ${runs} runs / after a tenth`, ratio: ratio('main'), aim: 1.3 },
      { name: 'page after the same', ratio: ratio('page'), aim: 1.3 },
      { name: 'processes after the same', ratio: ratio('processes'), aim: 1 },
      { name: 'open files and sockets after the same', ratio: ratio('handles'), aim: 1.1 },
      { name: 'files after the same', ratio: ratio('files'), aim: 1.1 },
    ];
  } finally {
    ferry.close();
  }
}

/** Six runs: words, tools, a document that is looked at, a file, a page that the assistant uses, a command. */
async function conversation(
  { page, pageAt }: LaunchedApplication,
  { number, notes }: { number: number; notes: string },
) {
  await page.click({ role: 'button', name: 'New chat' });
  await say(page, `Plans for week ${number}`);
  await wholeAnswer(page);
  await say(page, '/tools');
  await wholeAnswer(page);
  await say(page, '/document');
  await wholeAnswer(page);
  await openResult(page);
  const preview = await pageAt('/renderer/v1/pages/');
  await preview.waitForText('A weekend in the mountains');
  await closeView(page);
  await addFiles(page, [notes]);
  await page.waitForText('notes.txt');
  await say(page, 'What is in there?');
  await wholeAnswer(page);
  await say(page, '/browse');
  await decide(page, 'Allow once');
  await wholeAnswer(page, { waits: 3 });
  // What the assistant opened stays for the person, who closes it when done.
  await page.evaluate(async () => {
    const { tabs } = await veskBrell.inAppBrowser.snapshot();
    await Promise.all(tabs.map(({ tabId }) => veskBrell.inAppBrowser.closeTab(tabId)));
  });
  await say(page, '/terminal `ls`');
  await wholeAnswer(page, { waits: 2 });
}

interface Held {
  main: number;
  page: number;
  processes: number;
  handles: number;
  files: number;
}

/** Pictures of the pages that the assistant used stay with their runs until the person deletes them. */
const KEPT = /local-runner.evidence/;

/** Without what nobody needs any more. */
async function holds({ page, electron, folder }: LaunchedApplication): Promise<Held> {
  await new Promise(resolve => setTimeout(resolve, 2_000));
  const { heap, handles, processes } = await electron.held();
  return {
    main: heap,
    page: await page.held(),
    processes,
    handles,
    files: readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter(path => !KEPT.test(path)).length,
  };
}
