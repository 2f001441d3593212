import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../shared/testing/until.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { launch } from './testing/launch.ts';

declare const veskBrell: WindowApi;

const inUserData = (folder: string, name: string) => join(folder, 'user-data', name);

test('the window opens in its sandbox, is answered at once, and the application ends in order', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'journey-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  await using application = await launch({ folder, args: ['veskbrell://early'] });
  const { page, electron } = application;
  const facts = await page.evaluate(async () => ({
    settings: await veskBrell.app.saveSettings({ language: 'zh' }),
    sandboxed: veskBrell.sandboxed,
    inFrame: (() => {
      const frame = document.body.appendChild(document.createElement('iframe'));
      const found = 'veskBrell' in (frame.contentWindow ?? {});
      frame.remove();
      return found;
    })(),
  }));
  assert.deepEqual(
    (await electron.pages()).map(({ url }) => url),
    ['app://renderer/index.html'],
  );
  assert.equal(facts.settings.language, 'zh');
  assert.deepEqual([facts.sandboxed, facts.inFrame], [true, false]);
  const menu = await electron.applicationMenu();
  assert.ok(menu?.some(item => item.label === '编辑'));

  // A link that came with the start, then one that a second start hands over before it ends.
  const refusals = () => application.log().split('Deep link ignored: Unsupported VeskBrell link').length - 1;
  await until('The log tells of the first link', () => refusals() === 1);
  const second = await launch({ folder, args: ['veskbrell://late'], opensPage: false });
  assert.equal(await second.ended, 0);
  await until('The log tells of the second link', () => refusals() === 2);
  assert.doesNotMatch(application.log(), /veskbrell:\/\/(?:early|late)/);

  await application.close();
  assert.equal(await application.ended, 0);
  const marker = JSON.parse(readFileSync(inUserData(folder, 'session-exit.json'), 'utf8'));
  assert.deepEqual([marker.reason, marker.endedAt === null], ['quit', false]);
});

test('links leave the window as it is, and closing it quits unless it may hide', async () => {
  await using application = await launch();
  const { page, electron } = application;
  await page.evaluate(() => void (location.href = 'https://navigated.test/'));
  const first = await electron.nextCall('shell.openExternal');
  await page.evaluate(() => void window.open('https://opened.test/'));
  const second = await electron.nextCall('shell.openExternal', first.number);
  assert.deepEqual([first.args[0], second.args[0]], ['https://navigated.test/', 'https://opened.test/']);

  await page.evaluate(() => veskBrell.app.saveSettings({ minimizeToTray: true, showMenuBarIcon: true }));
  await electron.clickApplicationMenu('Close Window');
  assert.equal(await electron.clickTray('Open VeskBrell'), true);
  await page.evaluate(() => veskBrell.app.saveSettings({ minimizeToTray: false }));
  await electron.clickApplicationMenu('Close Window');
  assert.equal(await application.ended, 0);
});

test('a crashed page comes back once; the second time the person chooses', async () => {
  await using application = await launch();
  const { page, electron } = application;
  await page.evaluate(() => document.body.setAttribute('data-lost', 'yes'));
  await electron.crash(page.id);
  await page.waitFor(() => document.readyState === 'complete' && !document.body.hasAttribute('data-lost'));
  const { success } = await page.evaluate(async () => ({ success: await veskBrell.app.setUiLocale('en') }));
  assert.equal(success, true);

  const relaunched = electron.nextCall('app.relaunch');
  await electron.answerMessageBox('Restart');
  await electron.crash(page.id);
  await relaunched;
  assert.equal(await application.ended, 0);
});

test('a window whose sandbox is in doubt says so and is answered nothing', async () => {
  await using application = await launch({ env: { VESKBRELL_DEV_FORCE_SANDBOX_SELFCHECK_FAIL: '1' } });
  const page = await application.pageAt('data:text/html');
  await page.waitForText('VeskBrell cannot show its window safely');
  await page.waitForText('preload_not_sandboxed');
  const answer = await page.evaluate(() => veskBrell.app.saveSettings({ language: 'zh' }) as Promise<unknown>);
  assert.deepEqual(answer, {
    ok: false,
    success: false,
    code: 'ipc_sender_untrusted',
    error: 'This request did not come from the VeskBrell window.',
  });
});
