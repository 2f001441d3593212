import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { attachmentRoutes } from '../core-contracts/attachments/routes.ts';
import { until } from '../shared/testing/until.ts';
import { openFerrySite } from '../stand-ins/sites/ferry.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { addFiles, isIn, openResult, openShell, say, signIn, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

const MB = 1024 * 1024;

/** Of all that runs, the lines with one of these words. */
const running = (...words: string[]) =>
  spawnSync('ps', ['-eo', 'args'], { encoding: 'utf8' })
    .stdout.split('\n')
    .filter(line => words.some(word => line.includes(word)));

test('who quits in the middle of everything leaves nothing running, and finds everything at the next start', async () => {
  await using desk = await setUpDesk();
  const ferry = await openFerrySite();
  const sites = { 'ferry.example.com': ferry.port };
  const folder = join(desk.folder, 'home', 'site');
  mkdirSync(folder, { recursive: true });
  const film = join(folder, 'Walk.pdf');
  writeFileSync(film, Buffer.alloc(6 * MB, 'walk'));
  try {
    const application = await desk.start({ sites });
    const { page, pageAt } = application;
    await signIn(page, desk.core.people.user);
    const shell = await openShell(application, folder);
    const left = `sleep 87654${process.pid}`;
    await shell.type(left);
    await shell.press('Enter');
    await page.evaluate(() => veskBrell.inAppBrowser.openTab({ url: 'http://ferry.example.com/' }));
    await pageAt('ferry.example.com');
    await say(page, '/document');
    await wholeAnswer(page);
    await openResult(page);
    await pageAt('/renderer/v1/pages/');

    const never = Promise.withResolvers<void>();
    desk.core.steer(attachmentRoutes.uploadContent, { until: never.promise });
    await page.click({ role: 'button', name: 'New chat' });
    desk.core.runs.pace();
    await say(page, '/slow');
    await page.waitForText('Working on it');
    await addFiles(page, [film]);
    await page.waitForText('Walk.pdf');
    await page.type('And what about this?', { role: 'textbox', name: 'Message' });
    assert.ok(running(left).length > 0);
    await application.close();
    assert.equal(await application.ended, 0);
    const isRunner = (line: string) => line.includes('local-runner');
    assert.deepEqual(
      running(left, desk.folder).filter(line => !isRunner(line)),
      [],
    );
    // It may finish what it does.
    await until(
      () => `Everything has ended: ${running(desk.folder)}`,
      () => running(desk.folder).length === 0,
    );
    never.resolve();

    await using next = await desk.start({ sites });
    await isIn(next.page);
    for (const text of ['Working on it', 'Walk.pdf', 'Add it again']) await next.page.waitForText(text);
    const draft = () => document.querySelector<HTMLTextAreaElement>('.Composer textarea')?.value;
    assert.equal(await next.page.evaluate(draft), 'And what about this?');
    const { tabs } = await next.page.evaluate(() => veskBrell.inAppBrowser.snapshot());
    assert.deepEqual(
      tabs.map(({ url }) => url),
      ['http://ferry.example.com/'],
    );
  } finally {
    ferry.close();
  }
});

test('who writes while Windows shuts down finds it at the next start', async () => {
  await using desk = await setUpDesk();
  const application = await desk.start();
  await signIn(application.page, desk.core.people.user);
  await application.page.type('And what about this?', { role: 'textbox', name: 'Message' });
  assert.equal(await application.electron.endSession(), true);
  assert.equal(await application.ended, 0);

  await using next = await desk.start();
  await isIn(next.page);
  await next.page.waitFor(
    () => document.querySelector<HTMLTextAreaElement>('.Composer textarea')?.value === 'And what about this?',
  );
});
