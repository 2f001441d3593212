import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { setUpDesk } from './testing/desk.ts';
import { allowDesktop, say, signIn, wholeAnswer } from './testing/person.ts';

const isShown = (image: string) => {
  const shown = document.querySelector<HTMLImageElement>(image);
  return shown?.complete && shown.naturalWidth > 0;
};

test('the screenshots of a run are seen, enlarged and deleted', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start({ onMac: true });
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await allowDesktop(page);
  await say(page, '/desktop');
  await wholeAnswer(page, { waits: 6 });
  await page.waitFor(isShown, '.RunPicture-small img');
  await page.click({ role: 'button', name: 'Enlarge: Screenshot' });
  const whole = await application.pageAt('vesk-image:');
  await whole.waitFor(isShown, 'img');
  // Another computer keeps some as well, and is switched off.
  const [run] = desk.core.runs.of(desk.core.people.user.userId);
  const device = { state: 'device_offline', cleared: null };
  desk.core.steer(runRoutes.evidenceList, {
    body: { ok: true, runId: run!.run.runId, core: { cleared: 1 }, device },
    times: 1,
  });
  await electron.answerMessageBox('Delete');
  await page.click({ role: 'button', name: 'Delete this run’s screenshots' });
  await page.waitForText('Another computer keeps some of them');
  await electron.answerMessageBox('Delete');
  await page.click({ role: 'button', name: 'Delete this run’s screenshots' });
  await page.waitForText('This screenshot was deleted.');
  assert.ok(!(await page.text()).includes('Delete this run’s screenshots'), 'its view is gone as well');
});
