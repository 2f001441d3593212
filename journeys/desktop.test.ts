import assert from 'node:assert/strict';
import { test } from 'node:test';
import { signedDeviceRoutes } from '../core-contracts/device-node/routes.ts';
import { until } from '../shared/testing/until.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { decide, say, signIn, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

test('the assistant writes a note on the desktop, and the person has the last word', async t => {
  await using desk = await setUpDesk();
  await using application = await desk.start({ onMac: true });
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);

  const note = async () => (await electron.macDesktop()).windows.find(({ app }) => app === 'TextEdit')!.values;
  async function ask(text: string) {
    await page.evaluate(() => {
      for (const answer of document.querySelectorAll('article[aria-label="Assistant"]')) answer.classList.add('old');
    });
    await say(page, `/desktop ${text}`);
    await page.waitFor(() => document.querySelector('article[aria-label="Assistant"]:not(.old)') !== null);
  }
  const answerTo = async (text: string) => {
    await ask(text);
    return wholeAnswer(page, { waits: 6 });
  };
  /** The text is about to be written: only the picture of what was there is not kept yet. Answers what lets it go on. */
  async function inTheMiddleOf(text: string) {
    const [begun, kept] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    desk.core.steer(signedDeviceRoutes.controlAttachments, {
      body: { attachment: { attachmentId: 'kept' } },
      until: kept.promise,
      times: 1,
      when(request) {
        const isIt = request.text.includes('"screenshot_before"');
        if (isIt) begun.resolve();
        return isIt;
      },
    });
    await ask(text);
    await begun.promise;
    return kept.resolve;
  }
  const DONE = 'The note stands in TextEdit, and is saved.';

  await t.test('only once it may', async () => {
    await ask('Too early');
    await decide(page, 'Don’t allow');
    assert.match(await wholeAnswer(page), /Allow it in the settings/);
    assert.equal((await note())['Text'], '');
  });

  await t.test('it does what it was asked, and shows it', async () => {
    await ask('Ferry at 8:15');
    await decide(page, 'Allow');
    assert.equal(await wholeAnswer(page, { waits: 6 }), DONE);
    const { Text, Status } = await note();
    assert.deepEqual([Text, Status], ['Ferry at 8:15', 'Saved, 13 characters']);
    await page.waitFor(() => {
      const pictures = [...document.querySelectorAll<HTMLImageElement>('.RunPicture-small img')];
      return pictures.length === 3 && pictures.every(({ complete, naturalWidth }) => complete && naturalWidth > 0);
    });
  });

  await t.test('a click into the chat stops nothing', async () => {
    const goOn = await inTheMiddleOf('While you read');
    await page.click({ role: 'textbox', name: 'Message' });
    goOn();
    assert.equal(await wholeAnswer(page, { waits: 6 }), DONE);
    assert.equal((await note())['Text'], 'While you read');
  });

  await t.test('the person’s hand stops it until they hand back', async () => {
    const goOn = await inTheMiddleOf('After you');
    // On the other display: the window lies over the apps of this one since the person wrote there.
    await electron.macClick({ x: 2000, y: 400 });
    await page.waitForText('Hand back');
    // They go on in the very app that it was writing in.
    await electron.macOpenApp('TextEdit');
    goOn();
    // The pause is reported once the step that was under way has ended.
    const [device] = desk.core.devices.of(desk.core.people.user.userId);
    await until('the step ends', async () => desk.core.controlSteps.isPaused(device!.deviceId));
    assert.notEqual((await note())['Text'], 'After you');
    await page.click({ role: 'button', name: 'Hand back' });
    assert.equal(await wholeAnswer(page, { waits: 6 }), DONE);
    assert.equal((await note())['Text'], 'After you');
  });

  await t.test('a missing permission is named', async () => {
    await electron.set({ accessibilityTrusted: false });
    assert.match(await answerTo('Not allowed'), /Accessibility permission is missing/);
    await electron.set({ accessibilityTrusted: true });
  });

  await t.test('a run that the person stops does nothing more', async () => {
    const goOn = await inTheMiddleOf('Never');
    await page.click({ role: 'button', name: 'Stop' });
    await page.waitFor(() => document.querySelector('.Composer-send') !== null);
    await electron.macOpenApp('TextEdit');
    goOn();
    // One step comes after the other: when the next run is through, nothing of this one is left.
    assert.equal(await answerTo('Something else'), DONE);
    const written = (await electron.companionAsked()).map(({ params }) => JSON.stringify(params));
    assert.deepEqual(
      [written.some(one => one.includes('Something else')), written.some(one => one.includes('Never'))],
      [true, false],
    );
  });

  await t.test('without its companion it says that it cannot', async () => {
    await electron.setCompanion({ exitAt: 'ax-set-value' });
    assert.match(await answerTo('Gone'), /did not work/);
    assert.match(await answerTo('Gone again'), /did not work/);
  });
});

test('a person tries on their own screen what the assistant could do there, once the system has asked them', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start({ onMac: true });
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const refused = await page.evaluate(async () => {
    const done = await veskBrell.computer['type-text']({ text: 'Unasked' });
    return 'code' in done ? done.code : '';
  });
  assert.equal(refused, 'computer_session_required');

  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await page.click({ role: 'button', name: 'Permissions' });
  await page.click({ role: 'switch', name: 'VeskBrell may use this computer' });
  await electron.answerMessageBox('Allow this session');
  await page.click({ role: 'button', name: 'Start' });
  await page.waitFor(() => {
    const picture = document.querySelector<HTMLImageElement>('.TryComputer-screen img');
    return picture !== null && picture.naturalWidth > 0;
  });
  const { length } = await electron.companionAsked();
  const asked = (method: string) =>
    until(`${method} came to the screen`, async () =>
      (await electron.companionAsked()).slice(length).some(one => one.method === method),
    );
  await page.click({ role: 'button', name: 'The screen' });
  await asked('click');
  await page.type('Hello', { role: 'textbox', name: 'Type on the screen' });
  await page.waitFor(() =>
    [...document.querySelectorAll('button')].some(one => one.textContent === 'Type' && !one.disabled),
  );
  await page.click({ role: 'button', name: 'Type' });
  await asked('type-text');
  await page.click({ role: 'button', name: 'End' });
  await page.waitFor(() => document.querySelector('.TryComputer-screen') === null);
});
