import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { until } from '../shared/testing/until.ts';
import { setSwitches } from '../stand-ins/runner/switches.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { allowMore, closeView, decide, say, seeAdded, signIn, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

const button = (name: string) => ({ role: 'button', name });

test('a person adds a folder under Projects, lets the assistant work there, and follows, checks, undoes and decides what it does', async () => {
  await using desk = await setUpDesk();
  desk.core.runs.pace();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const folder = join(desk.folder, 'site');
  const write = (path: string, text: string) => writeFileSync(join(folder, path), text);
  const read = (path: string) => readFileSync(join(folder, path), 'utf8');
  mkdirSync(join(folder, 'pages'), { recursive: true });
  write('pages/home.txt', 'Closed\n');
  write('index.html', '<title>Club</title><a href="next.html">Next</a>');
  write('next.html', '<title>Next</title>');
  for (let at = 0; at < 6; at++) write(`old-${at}.txt`, 'old\n');

  await page.click(button('Projects'));
  await electron.answerOpenDialog([folder]);
  await page.click(button('Add a folder…'));
  await page.click('.ProjectsPage .Row-press');
  await page.waitForText('The rules of this project are in its folder');
  await page.click(button('Files'));
  await page.click(button('pages'));
  await page.click('.FilesView-list button');
  await page.waitForText('Closed');

  // The person changes a file here, unless somebody else has done so meanwhile, and deletes it.
  write('pages/note.txt', 'old\n');
  await page.click(button('pages'));
  await page.click(button('note.txt 4 B'));
  await page.click(button('Edit'));
  await page.type('more', { role: 'textbox', name: 'Text of pages/note.txt' });
  write('pages/note.txt', 'new\n');
  await page.click(button('Save'));
  await page.waitForText('This file has changed since you began.');
  write('pages/note.txt', 'old\n');
  await page.click(button('Save'));
  const boxes = async () => (await electron.calls('dialog.showMessageBox')).length;
  const before = await boxes();
  await page.click(button('Delete'));
  await until('A box asks', async () => (await boxes()) > before);
  assert.equal(read('pages/note.txt'), 'old\nmore');
  await electron.answerMessageBox('Delete');
  await page.click(button('Delete'));
  await page.waitFor(() => document.querySelector('.FilesView-list')?.textContent === 'home.txt7 B');

  await page.click(button('Preview'));
  const preview = await application.pageAt('127.0.0.1');
  await preview.waitFor(() => document.title === 'Club');
  await preview.click('a');
  await preview.waitFor(() => document.title === 'Next');
  await page.click(button('Back'));
  await preview.waitFor(() => document.title === 'Club');
  await closeView(page);

  // What widens the permissions holds only once it is confirmed in the system's own box.
  const chooseNetwork = async (name: string) => {
    await page.click({ role: 'combobox', name: 'Network for commands' });
    await page.click({ role: 'option', name });
  };
  await chooseNetwork('Allowed hosts only');
  await page.type('example.com', { role: 'textbox', name: 'Allowed hosts' });
  await electron.answerMessageBox('Widen permissions');
  await page.click({ role: 'combobox', name: 'When it asks you' });
  await page.click({ role: 'option', name: 'Never' });
  await page.waitForText('Your own choice');
  const leaves = { role: 'combobox', name: 'What may leave this computer' };
  const isSaved = () => page.waitFor(() => document.querySelector('.Select[data-disabled]') === null);
  await isSaved();
  // The hosts outlast another choice, and a no to them.
  const askedBefore = await boxes();
  await electron.answerMessageBox(null);
  await page.click('.FolderPermissions-hosts button');
  await until('A box asks about the hosts', async () => (await boxes()) > askedBefore);
  await page.waitFor(() => !document.querySelector('.FolderPermissions-hosts [aria-busy]'));
  await electron.answerMessageBox('Widen permissions');
  await page.click('.FolderPermissions-hosts button');
  await page.waitFor(async () => {
    const folders = await veskBrell.localRunner.listBindings();
    return Array.isArray(folders) && folders[0]?.policy.allowlist.includes('example.com');
  });
  await chooseNetwork('Off');
  await page.waitFor(() => !document.querySelector('.FolderPermissions-hosts'));
  await page.click(leaves);
  await page.click('.Select-list[data-open] .Menu-item:nth-of-type(3)');
  await page.waitForText('No model is set up on this computer');
  await isSaved();
  await electron.answerMessageBox('Widen permissions');
  await page.click(leaves);
  await page.click('.Select-list[data-open] .Menu-item:nth-of-type(1)');
  await page.waitForText('are sent to the chosen cloud model');
  await page.waitFor(() => !document.body.textContent.includes('No model is set up'));

  // It works for a while, and is followed from the message field.
  await page.click('.PageHeader .Button');
  await say(page, 'Run `echo Open > pages/home.txt; echo one; until [ -e go ]; do sleep 0.1; done; rm go; echo two`');
  await page.click(button('Running on this computer'));
  const printed = (text: string) =>
    page.waitFor(wanted => document.querySelector('.OutputView-text')?.textContent === wanted, text);
  await printed('one\n');
  write('go', '');
  await printed('one\ntwo\n');
  await page.waitFor(() => document.querySelector('.NowLine') === null);
  await wholeAnswer(page);

  await page.click(button('One file changed'));
  await seeAdded(page, 'Open');
  // Its answer is lost with the connection: what is so is told all the same.
  setSwitches(desk.runnerFolder, { lose: { 'revert.execute': 'cut' } });
  await page.click(button('Undo pages/home.txt'));
  await page.waitForText('1 undone');
  setSwitches(desk.runnerFolder, {});
  assert.equal(read('pages/home.txt'), 'Closed\n');

  // Many deletions at once, and files that start programs, are put back and asked about.
  await say(page, 'Run `rm old-*.txt; echo save-exact=true > .npmrc`');
  for (const verb of ['Keep the files', 'Apply']) {
    await page.waitForText(verb);
    await decide(page, verb);
  }
  await page.waitFor(() => document.querySelector('.Ask') === null);
  assert.equal(read('old-0.txt'), 'old\n');
  assert.equal(read('.npmrc'), 'save-exact=true\n');
  assert.ok(!existsSync(join(folder, 'go')));

  // What it serves in its work comes as a tab of the chat.
  await wholeAnswer(page);
  await say(page, 'Run `echo more > more.txt` and open a preview');
  await page.click('.PaneTab:last-child > [role="tab"]:not([aria-selected="true"])');
  await (await application.pageAt('127.0.0.1')).waitFor(() => document.title === 'Club');
  await wholeAnswer(page);

  // So does a file that it wants to be looked at, with its line in sight.
  await say(page, 'Run `seq 200 > lines.txt` and show the file lines.txt:150');
  await page.click({ role: 'tab', name: 'lines.txt New' });
  const isLineInSight = () => {
    const mark = document.querySelector('.CodeBlock-mark')?.getBoundingClientRect();
    return mark !== undefined && mark.top > 0 && mark.bottom < innerHeight;
  };
  await page.waitFor(isLineInSight);
  await wholeAnswer(page);

  // An answer leads to what was changed for it, and from there to the rest.
  const isShown = () => [...document.querySelectorAll('.FileChange')].some(one => one.checkVisibility());
  // The way there has only just appeared: a press that came too soon for that counts for nothing.
  for (let left = 10; left > 0 && !(await page.evaluate(isShown)); left--) {
    await page.click(button('One file changed'));
    await pause(500);
  }
  await seeAdded(page, 'save-exact=true');
  await electron.answerMenu([1]);
  await page.click('.PaneMenu');
  await seeAdded(page, 'more');

  // Stop ends at once what goes on here, whenever Core gets to it.
  await say(page, 'Run `echo $$ > pid; exec sleep 600`');
  await page.click(button('Running on this computer'));
  await until('The command has begun', () => existsSync(join(folder, 'pid')) && read('pid') !== '');
  await page.click('.Composer-stop');
  const isAlive = (pid: number) => {
    try {
      return process.kill(pid, 0);
    } catch {
      return false;
    }
  };
  await until('The command has ended', () => !isAlive(Number(read('pid'))));

  // The project's own server runs where the task has worked, and may start anew on another port.
  write(
    'serve.mjs',
    `import { createServer } from 'node:http';
    const page = '<title>Program ' + process.env.PORT + '</title>';
    createServer((_, answer) => answer.end(page)).listen(process.env.PORT, '127.0.0.1');`,
  );
  await page.click(button('Start a server…'));
  await page.type(`"${process.execPath}" serve.mjs`, { role: 'textbox', name: 'Command' });
  await page.click(button('Start'));
  const served = async (before = '') => {
    for (;;) {
      // The page before it may close meanwhile.
      const at = application.pageAt('127.0.0.1').then(program => program.evaluate(() => document.title));
      const title = await at.catch(() => '');
      if (title.startsWith('Program ') && title !== before) return title;
      await new Promise(wait => setTimeout(wait, 50));
    }
  };
  const first = await served();
  await page.click(button('Restart the server'));
  await served(first);

  // A link to this computer is shown here too, in place of the person's own browser.
  const server = createServer((_, response) => response.end('<title>Own server</title>'));
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  const { port } = server.address() as { port: number };
  server.close();
  server.closeAllConnections();
  await page.evaluate(url => void open(url), `http://localhost:${port}/`);
  // It is started only then.
  await page.waitForText('Open it again');
  await new Promise<void>(done => server.listen(port, '127.0.0.1', done));
  await page.click(button('Open it again'));
  const isInSight = async () => {
    const shown = await application.pageAt(`localhost:${port}`);
    return shown.evaluate(() => document.title === 'Own server' && innerWidth > 100 && !document.hidden);
  };
  // The one that could not be loaded closes meanwhile.
  await until('The page is in sight', () => isInSight().catch(() => false));
  server.close();
});

test('what a person allows for one task holds for that task, can be ended, and can be kept for good afterwards', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const folder = join(desk.folder, 'site');
  mkdirSync(folder);
  await page.click(button('Projects'));
  await electron.answerOpenDialog([folder]);
  await page.click(button('Add a folder…'));
  await page.click('.ProjectsPage .Row-press');
  await page.click({ role: 'combobox', name: 'When it asks you' });
  await page.click({ role: 'option', name: 'At every step' });
  await page.waitForText('Your own choice');
  await page.click('.PageHeader .Button');

  const onceThere = (name: string) => `until [ -e ${name} ]; do sleep 0.1; done`;
  await say(page, `Run \`echo 1 > a\`, \`${onceThere('b')}\` and \`${onceThere('c')}\``);
  await page.waitForText('For this task');
  await electron.answerMessageBox('Allow these places');
  await allowMore(application, 'For this task: The whole folder · write, move, delete');
  await page.waitFor(() => document.querySelector('.Ask') === null);

  // The second command runs without a question. Once the person ends what they allowed, the third one asks again.
  await page.click(button('Projects'));
  await page.click('.ProjectsPage .Row-press');
  await page.waitForText('Allowed for one task');
  const end = async () => {
    await page.click(button('End'));
    await page.waitFor(() => !document.body.textContent.includes('Allowed for one task'));
  };
  await end();
  // It can also be given before anything is asked.
  await electron.answerMessageBox('Allow these places');
  await page.click(button('Allow ahead…'));
  await page.click(button('Allow…'));
  await page.waitForText('Allowed for one task');
  await end();
  await page.click('section.ProjectsPage .Row-press');
  writeFileSync(join(folder, 'b'), '');
  writeFileSync(join(folder, 'c'), '');
  await page.waitForText('Allow once');
  await decide(page, 'Allow once');

  // Afterwards the whole can be allowed for good, in one box.
  await wholeAnswer(page);
  await page.waitForText('Always allow these 2 actions…');
  await electron.answerMessageBox('Remember these rules');
  await page.click(button('Always allow these 2 actions…'));
  await page.waitFor(() => !document.body.textContent.includes('Always allow these'));
});

test('a run on this computer that has a question or used its budget asks on the message field, and goes on with the answer', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const folder = join(desk.folder, 'site');
  mkdirSync(folder);
  await page.click(button('Projects'));
  await electron.answerOpenDialog([folder]);
  await page.click(button('Add a folder…'));
  await page.click('.ProjectsPage .Row-press');
  await page.click('.PageHeader .Button');

  await say(page, 'Ask me for the name, then run `echo "$1" > name`');
  await page.waitForText('Which name should it have?');
  await decide(page, 'Answer');
  await page.waitForText('Please write an answer first.');
  await page.type('Lake club', { role: 'textbox', name: 'Your answer' });
  await decide(page, 'Answer');
  await page.waitForText('One file changed');
  assert.equal(readFileSync(join(folder, 'name'), 'utf8'), 'Lake club\n');
  await page.waitFor(() => document.querySelector('.Ask') === null);

  await wholeAnswer(page);
  await say(page, 'Run `echo more > more`, whatever the budget');
  await page.waitForText('It has spent $0.48. If it goes on, it may spend up to $0.75 in all.');
  assert.ok(!existsSync(join(folder, 'more')));
  await decide(page, 'Allow $0.25 more');
  await page.waitFor(
    () => [...document.querySelectorAll('button')].filter(one => one.textContent === 'One file changed').length === 2,
  );
  assert.equal(readFileSync(join(folder, 'more'), 'utf8'), 'more\n');
});
