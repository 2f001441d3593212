import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';

declare const veskBrell: WindowApi;

/** The application with the user of its Core signed in. */
async function signedIn(t: TestContext, env: Record<string, string> = {}) {
  const desk = await setUpDesk();
  const application = await desk.start({ env });
  t.after(async () => {
    await application.close();
    await desk[Symbol.asyncDispose]();
  });
  const { email, password } = desk.core.people.user;
  const { page } = application;
  assert.equal((await page.evaluate((...who) => veskBrell.auth.login(...who), email, password)).success, true);
  return { ...desk, ...application };
}

test('clearing all data asks first, signs out, and leaves the key of this computer', async t => {
  const { core, page, electron, folder, start, close } = await signedIn(t);
  const settings = () => JSON.parse(readFileSync(join(folder, 'user-data', 'vesk-brell-settings.json'), 'utf8'));
  await page.evaluate(() => veskBrell.app.saveSettings({ theme: 'dark' }));
  const { deviceId } = await page.evaluate(() => veskBrell.identity.get());
  assert.ok('userToken' in settings());

  const clear = () => page.evaluate(() => veskBrell.app.clearAllData());
  assert.deepEqual(await clear(), { success: false, cancelled: true, code: 'clear_all_data_cancelled' });
  assert.equal(settings().theme, 'dark');
  await electron.answerMessageBox('Clear data');
  assert.deepEqual(await clear(), { success: true });
  const { accountSummary, settings: shown } = await page.evaluate(() => veskBrell.app.getState());
  assert.deepEqual([accountSummary.mode, shown.theme], ['guest', 'system']);
  for (const key of ['userToken', 'userInfo', 'theme']) assert.ok(!(key in settings()), key);

  await close();
  await using again = await start();
  assert.equal((await again.page.evaluate(() => veskBrell.identity.get())).deviceId, deviceId);
  const { email, password } = core.people.admin;
  const next = await again.page.evaluate((...who) => veskBrell.auth.login(...who), email, password);
  assert.equal(next.success, true, 'the computer is free for the next person');
  await again.electron.answerMessageBox('Clear data and quit');
  assert.deepEqual(await again.page.evaluate(() => veskBrell.app.uninstall()), { success: true });
  assert.equal(await again.ended, 0);
});

test('a high-risk approval is the person’s alone: read, approved and signed beside the page', async t => {
  const { core, page, electron, pageAt } = await signedIn(t);
  const fullParams = { capability: 'x', params: { command: 'echo "全部"\n'.repeat(200) } };
  const { id: planId, binding } = core.approvals.ask({ action: 'desktop.run_command', fullParams });
  const confirm = () =>
    page.evaluate(
      body =>
        veskBrell.core.commandBusRequest(`/api/commands/command_${'a'.repeat(32)}/confirm`, { method: 'POST', body }),
      { planId, reviewDigest: binding.bindingDigest },
    );
  const cancelled = await confirm();
  assert.deepEqual([cancelled.success, cancelled.status], [false, 409]);
  assert.equal(core.approvals.get(planId)?.decision, null);

  await electron.answerMessageBox('View full parameters');
  await electron.answerMessageBox('Approve');
  const answer = confirm();
  const shown = await pageAt('data:text/html');
  // Without scripts no promise of the page is ever kept.
  const look = async (expression: string) =>
    (await shown.protocol('Runtime.evaluate', { expression, returnByValue: true })).result.value;
  assert.equal((await look('document.body.textContent')).split('echo').length, 201);
  const { x, y } = JSON.parse(await look('JSON.stringify(document.links[0].getBoundingClientRect())'));
  await electron.click(shown.id, { x: x + 5, y: y + 5 });
  assert.deepEqual((await answer).payload, { ok: true, decision: 'approve' });
  assert.equal(core.approvals.get(planId)?.isNative, true);
});

test('where a program may be at the controls, nothing is cleared or approved and no box appears', async t => {
  const { core, page, electron } = await signedIn(t, { VESKBRELL_AUTOMATION: '1' });
  const cleared = await page.evaluate(() => veskBrell.app.clearAllData());
  assert.deepEqual(cleared, { success: false, code: 'clear_all_data_automation_context' });
  const { id, binding } = core.approvals.ask({ kind: 'device_task', recoverable: 'not_recoverable' });
  const decision = { path: `/api/commands/pending-confirmations/${id}/decision`, digest: binding.bindingDigest };
  const answer = await page.evaluate(
    ({ path, digest }) =>
      veskBrell.core.commandBusRequest(path, {
        method: 'POST',
        body: { decision: 'approve', reviewDigest: digest },
      }),
    decision,
  );
  assert.equal(answer.status, 403);
  assert.deepEqual(await electron.calls('dialog.showMessageBox'), []);
});

test('the page searches, asks in the system’s way, and is told what this computer is', async t => {
  const { page, electron } = await signedIn(t);
  const found = await page.evaluate(async () => ({
    web: await veskBrell.search.web('cats'),
    images: await veskBrell.search.images('cats'),
    info: await veskBrell.system.getInfo(),
  }));
  assert.deepEqual([found.web.count, found.images.count], [5, 11]);
  assert.ok(found.info.cpuCores > 0);

  await electron.answerMessageBox('Delete');
  const question = { message: 'Delete it?', confirmLabel: 'Delete', destructive: true };
  assert.equal(await page.evaluate(choice => veskBrell.dialog.confirmChoice(choice), question), true);
  assert.equal(await page.evaluate(choice => veskBrell.dialog.confirmChoice(choice), question), false);
  await electron.answerMenu('Copy');
  assert.equal(await page.evaluate(() => veskBrell.contextMenu.popup([{ id: 'copy', label: 'Copy' }])), 'copy');
  await page.evaluate(() => veskBrell.maximizeWindow());
});
