import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { decide, say, signIn, signOut, wholeAnswer } from './testing/person.ts';

const button = (name: string) => ({ role: 'button', name });

test('what a chat proposes to remember is confirmed there, corrected and forgotten under Knowledge, and no business of the next account', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  const { user, admin } = desk.core.people;
  await signIn(page, user);
  desk.core.runs.pace(100);
  await say(page, '/memory I sleep well on trains.');
  await wholeAnswer(page);
  await page.waitForText('Should VeskBrell remember this?');
  await decide(page, 'Remember');
  await page.waitFor(() => document.querySelector('.AskChoices') === null);
  await say(page, '/memory My neighbour is called Gustav.');
  await page.waitForText('Should VeskBrell remember this?');
  await decide(page, 'Don’t');
  await page.waitFor(() => document.querySelector('.AskChoices') === null);

  await page.click(button('Knowledge'));
  await page.waitForText('I sleep well on trains.');
  await page.waitForText('Two cats, and nobody is at home on Fridays.');
  assert.doesNotMatch(await page.text(), /Gustav/);
  await page.click(button('I sleep well on trains.'));
  await page.click({ role: 'menuitem', name: 'Change' });
  await page.click({ role: 'textbox', name: 'What to remember' });
  await page.press('Control+a');
  await page.type('I never sleep on trains.');
  await page.click(button('Save'));
  await page.waitFor(() => document.querySelector('dialog[open], [role="dialog"]') === null);
  await page.waitForText('I never sleep on trains.');

  await electron.answerMessageBox('Forget');
  await page.click(button('Two cats, and nobody is at home on Fridays.'));
  await page.click({ role: 'menuitem', name: 'Forget' });
  await page.waitFor(() => !document.body.textContent.includes('Two cats'));
  const left = desk.core.memories.of(desk.core.accounts.get(user.userId)!).filter(one => one.status === 'active');
  assert.deepEqual(left.map(one => one.content).sort(), [
    'I never sleep on trains.',
    'Letters: short, and no “hereby”.',
    'The club meets every second Thursday.',
  ]);

  await signOut(page);
  await signIn(page, admin);
  await page.click(button('Knowledge'));
  await page.waitForText('Letters: short');
  assert.doesNotMatch(await page.text(), /trains/);
});
