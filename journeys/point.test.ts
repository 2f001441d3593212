import assert from 'node:assert/strict';
import { test } from 'node:test';
import { previewRoutes } from '../core-contracts/previews/routes.ts';
import { until } from '../shared/testing/until.ts';
import { setUpDesk } from './testing/desk.ts';
import type { LaunchedApplication } from './testing/launch.ts';
import { openResult, say, signIn, wholeAnswer } from './testing/person.ts';

/** Opens a page beside the chat. */
async function pointedPage(application: LaunchedApplication, person: Parameters<typeof signIn>[1]) {
  const { page } = application;
  await signIn(page, person);
  await say(page, '/document');
  await wholeAnswer(page);
  await openResult(page);
  const document = await application.pageAt('/renderer/v1/pages/');

  /** Each time anew: what was chosen before is gone. */
  async function change(words: string) {
    await page.click({ role: 'button', name: 'Point and change' });
    await page.waitForText('Click what should change.');
    // It is there before the person has chosen: what they write at once would be lost.
    const field = await application.pageAt('data:text/html');
    await document.click('h2');
    await field.waitForText('To wear');
    await field.type(words, { role: 'textbox', name: 'What should change?' });
    await field.press('Enter');
    return field;
  }
  return { page, document, change };
}

test('a person points at a heading of a page, and it changes there', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  const { page, document, change } = await pointedPage(application, core.people.user);
  const heading = () => document.evaluate(() => globalThis.document.querySelector('h2')?.textContent);

  core.runs.playNext(function* () {
    yield { pauseMs: 60_000 };
  });
  const field = await change('Call it “Clothes”');
  await field.click({ role: 'button', name: 'Stop' });
  await document.waitFor(() => !globalThis.document.querySelector('[aria-busy]'));
  assert.equal(await heading(), 'To wear', 'stopped, it stays as it was');
  await document.press('Escape');

  const comeAgain = core.steer(previewRoutes.artifactLaunch, { status: 503 });
  await change('Call it “Clothes”');
  await page.type('And then');
  await document.waitFor(() => globalThis.document.querySelector('h2')?.textContent === 'Clothes');
  assert.equal(await page.evaluate(() => globalThis.document.querySelector('textarea')!.value), 'And then');
  assert.deepEqual(await application.electron.notifications(), [], 'they are looking at it');
  await page.waitForText('Version 2');
  await page.waitForText('VeskBrell can’t be reached.');
  await page.waitForText('Another version is shown, since this one can’t be.');
  assert.ok(
    await page.evaluate(() => globalThis.document.querySelector('.ViewPlace') !== null),
    'the page before it stays',
  );
  comeAgain();
  await page.click({ role: 'button', name: 'Try again' });

  await page.click({ role: 'button', name: 'Show it as it was' });
  await page.click({ role: 'button', name: 'Show the change' });
});

test('while the changed page does not work, the one before it says that it is the older one', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, change } = await pointedPage(application, desk.core.people.user);
  await change('Call it “broken”');
  await page.waitForText('Another version is shown until this one is ready.');
  await page.click({ role: 'button', name: 'Let VeskBrell repair it' });
  await page.waitFor(() => !/repair/.test(document.body.textContent));
  await page.click({ role: 'button', name: 'Look again' });
  await page.waitFor(() => !document.body.textContent.includes('Another version is shown'));
  // The older page may be there for a moment more, and go while it is asked.
  const isThere = async () => {
    const shown = await application.pageAt('/renderer/v1/pages/');
    return shown.evaluate(() => document.querySelector('h2')?.textContent === 'broken');
  };
  await until('The page called “broken” is shown', () => isThere().catch(() => false));
});
