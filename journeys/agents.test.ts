import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import { decide, signIn } from './testing/person.ts';

const button = (name: string) => ({ role: 'button', name });
const item = (name: string) => ({ role: 'menuitem', name });

test('an agent follows chats and repositories, keeps templates, has a colour, and improves what is written to it', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await page.click(button('Knowledge'));
  await page.click(button('New agent'));
  await page.type('Gardener', { role: 'textbox', name: 'Name' });
  await page.click(button('Save'));
  await page.waitForText('Gardener');
  await page.click('.Sidebar-places .SideRow:last-child');

  await page.click(button('Follow a chat'));
  await page.click('[role="menuitem"]');
  await page.click(button('Stop following'));
  await page.waitFor(() => !document.body.textContent.includes('Stop following'));

  await page.click(button('Follow a repository'));
  await page.type('club/greenhouse', { role: 'textbox', name: 'Repository (owner/name)' });
  await page.click(button('Save'));
  await page.click({ role: 'combobox', name: 'What it does' });
  await page.click({ role: 'option', name: 'Reads along and acts' });
  await page.waitFor(() => document.body.textContent.includes('Reads along and acts'));
  await page.click(button('More for “club/greenhouse”'));
  await page.click(item('What it made of it'));
  await page.waitForText('Nothing has come in yet.');
  await electron.answerMessageBox('Delete');
  await page.click(button('More for “club/greenhouse”'));
  await page.click(item('Delete'));
  await page.waitForText('It follows no repository on GitHub yet.');

  await page.click('.PlacePage-column section:has(> .Rows .IconButton[aria-label*="Plan my week"]) .Button');
  await page.type('Seeds', { role: 'textbox', name: 'Name' });
  await page.type('What can I sow now?', { role: 'textbox', name: 'What to ask' });
  await page.click(button('Save'));
  await page.waitForText('What can I sow now?');
  await page.waitFor(() => document.querySelector('[role="dialog"]') === null);

  await page.click({ role: 'combobox', name: 'Colour' });
  await page.click({ role: 'option', name: 'Amber' });
  await page.waitFor(() => document.querySelector('[data-accent="amber"]') !== null);

  await page.click(button('Open chat'));
  await page.type('When do I sow peas?', { role: 'textbox', name: 'Message' });
  const draft = () => page.evaluate(() => document.querySelector<HTMLTextAreaElement>('.Frame-page textarea')!.value);
  await page.click(button('More for this chat'));
  await page.click(item('Improve the draft'));
  await page.click(button('Use this'));
  await page.waitFor(() =>
    document.querySelector<HTMLTextAreaElement>('.Frame-page textarea')!.value.endsWith('Thank you!'),
  );
  await page.click(button('Back to mine'));
  await page.waitFor(() =>
    document.querySelector<HTMLTextAreaElement>('.Frame-page textarea')!.value.endsWith('peas?'),
  );
  assert.equal(await draft(), 'When do I sow peas?');

  // A template says what kind of request it is, and the agent what came of it.
  await page.click('.Sidebar-places .SideRow:last-child');
  await page.click('.Rows > li:has([aria-label*="Remember this"]) .Button');
  await page.type(' In March.', { role: 'textbox', name: 'Message' });
  await page.press('Enter');
  await page.waitForText('This is remembered.');
  await decide(page, 'Forget it');
  await page.waitFor(() => ![...document.querySelectorAll('button')].some(one => one.textContent === 'Forget it'));
});

test('the agent that everybody has writes by itself, tells what it takes care of, and can be renamed', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await page.click(button('Knowledge'));
  await page.waitForText('Your own agent');
  await page.click('.Rows > li:has(.AgentFace) .Button');
  await page.waitForText('The club meets tomorrow.');
  await page.click(button('Answer'));
  await page.click(item('Tomorrow'));
  await page.waitFor(() => ![...document.querySelectorAll('button')].some(one => one.textContent === 'Answer'));
  await page.click(button('View'));
  await page.waitForText('Asked the library for its free evenings.');
  await page.click(button('Rename'));
  await page.click({ role: 'textbox', name: 'Name' });
  await page.press('Control+a');
  await page.type('Brella');
  await page.click(button('Save'));
  await page.waitFor(() => document.querySelector('[role="dialog"]') === null);
  await page.waitForText('Brella');
});

test('who goes on before an agent is saved loses nothing, and is told what was not saved', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  const { core } = desk;
  await signIn(page, core.people.user);
  await page.click(button('Knowledge'));
  await page.click(button('New agent'));
  await page.type('Gardener', { role: 'textbox', name: 'Name' });
  await page.click(button('Save'));
  await page.click('.Sidebar-places .SideRow:last-child');
  const isClosed = () => page.waitFor(() => document.querySelector('[role="dialog"]') === null);
  core.slowDown({ fromMs: 300, toMs: 600, when: ({ method }) => method !== 'GET' });

  // All templates are kept together, and each is made to those that there are by then.
  const areBothSent = Promise.withResolvers<void>();
  const isFirst = ({ method, path }: { method: string; path: string }) =>
    method !== 'GET' && path.endsWith('/intent-templates');
  core.steerAll({ until: areBothSent.promise, times: 1, when: isFirst });
  for (const name of ['Seeds', 'Weeds']) {
    await page.click(button('New template'));
    await page.type('What now?', { role: 'textbox', name: 'What to ask' });
    await page.type(name, { role: 'textbox', name: 'Name' });
    await page.press('Enter');
    await page.press('Escape');
    await isClosed();
  }
  areBothSent.resolve();
  await page.waitForText('Weeds');
  await page.waitForText('Seeds');

  // Colour and name are parts of one record.
  await page.click({ role: 'combobox', name: 'Colour' });
  await page.click({ role: 'option', name: 'Amber' });
  await page.click(button('Change agent'));
  await page.click(item('Change'));
  await page.type(' Green', { role: 'textbox', name: 'Name' });
  await page.press('Enter');
  await isClosed();
  await page.waitFor(() => document.querySelector('h1')?.textContent === 'Gardener Green');
  await page.waitFor(() => document.querySelector('[data-accent="amber"]') !== null);

  // The dialog that would say why is gone.
  core.steerAll({ status: 409, times: 1, when: ({ path }) => path.endsWith('/sources') });
  await electron.answerMessageBox('Try again');
  await page.click(button('Follow a repository'));
  await page.type('club/greenhouse', { role: 'textbox', name: 'Repository (owner/name)' });
  await page.press('Enter');
  await page.press('Escape');
  await page.waitForText('club/greenhouse');

  // What was done shows only once the list was read anew: another press until then is none.
  core.slowDown(null);
  async function doneOnce(list: string, change: string, press: () => Promise<void>) {
    const [asked, read] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    const isReading = ({ method, path }: { method: string; path: string }) =>
      method === 'GET' && path.endsWith(list) && asked.resolve() === undefined;
    core.steerAll({ until: read.promise, times: 1, when: isReading });
    core.forgetRequests();
    await press();
    await asked.promise;
    await press();
    read.resolve();
    await page.waitFor(() => document.querySelector('[role="dialog"], [aria-busy="true"]') === null);
    assert.equal(core.requests().filter(({ method }) => method === change).length, 1);
  }
  await page.click(button('Follow a repository'));
  await page.type('club/boats', { role: 'textbox', name: 'Repository (owner/name)' });
  await doneOnce('/sources', 'PUT', () => page.press('Enter'));
  await page.click(button('Follow a chat'));
  await page.click('[role="menuitem"]');
  await page.waitForText('Stop following');
  await doneOnce('/home', 'DELETE', () =>
    page.evaluate(() =>
      [...document.querySelectorAll('button')].find(one => one.textContent === 'Stop following')?.click(),
    ),
  );
});
