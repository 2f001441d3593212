import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { agentAreaRoutes } from '../core-contracts/knowledge/agentRoutes.ts';
import { memoryRoutes } from '../core-contracts/knowledge/routes.ts';
import { until } from '../shared/testing/until.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import { decide, say, signIn, signOut, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

const button = (name: string) => ({ role: 'button', name });
const more = (name: string) => button(`More for “${name}”`);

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
  await page.click(button('Details'));
  await page.waitForText('“Night trains”');
  await page.press('Escape');
  await say(page, '/memory My neighbour is called Gustav.');
  await page.waitForText('Should VeskBrell remember this?');
  await decide(page, 'Don’t');
  await page.waitFor(() => document.querySelector('.AskChoices') === null);

  await page.click(button('Knowledge'));
  await page.waitForText('I sleep well on trains.');
  await page.waitForText('Two cats, and nobody is at home on Fridays.');
  assert.doesNotMatch(await page.text(), /Gustav/);
  await page.click(more('I sleep well on trains.'));
  await page.click({ role: 'menuitem', name: 'Change' });
  await page.click({ role: 'textbox', name: 'What to remember' });
  await page.press('Control+a');
  await page.type('I never sleep on trains.');
  await page.click(button('Save'));
  await page.waitFor(() => document.querySelector('dialog[open], [role="dialog"]') === null);
  await page.waitForText('I never sleep on trains.');

  await electron.answerMessageBox('Forget');
  await page.click(more('Two cats, and nobody is at home on Fridays.'));
  await page.click({ role: 'menuitem', name: 'Forget' });
  await page.waitFor(() => !document.body.textContent.includes('Two cats'));
  const left = desk.core.memories.of(desk.core.accounts.get(user.userId)!).filter(one => one.status === 'active');
  assert.deepEqual(left.map(one => one.content).sort(), [
    'I never sleep on trains.',
    'Letters: short, and no “hereby”.',
    'The club meets every second Thursday.',
  ]);

  // On a slow line: what is typed after Save stays, and a late answer closes no dialog that was opened since.
  const written = { role: 'textbox', name: 'What to remember' };
  const slow = Promise.withResolvers<void>();
  desk.core.steerAll({
    until: slow.promise,
    times: 1,
    when: ({ method, path }) => method === 'POST' && path === '/v1/memory',
  });
  await page.click(button('Add a memory'));
  await page.type('The mast', written);
  await page.click(button('Save'));
  await page.type(' is new.', written);
  slow.resolve();
  await page.waitForText('Change this memory');
  await page.click(button('Save'));
  await page.waitForText('The mast is new.');
  await page.waitFor(() => document.querySelector('[role="dialog"]') === null);
  const masts = desk.core.memories.of(desk.core.accounts.get(user.userId)!).filter(one => one.content.includes('mast'));
  assert.deepEqual(
    masts.map(one => one.content),
    ['The mast is new.'],
  );

  await page.click(button('Add a memory'));
  await page.type('The boat leaks.', { role: 'textbox', name: 'What to remember' });
  await page.click({ role: 'combobox', name: 'Where it is used' });
  await page.click({ role: 'option', name: 'For one chat' });
  await page.waitForText('can’t be limited to one project or chat');
  await page.click('[role="dialog"] button[data-kind="primary"], dialog button[data-kind="primary"]');
  await page.waitForText('Fact · for one chat only');
  const limited = desk.core.memories.of(desk.core.accounts.get(user.userId)!)[0];
  assert.deepEqual([limited?.content, limited?.scope], ['The boat leaks.', 'conversation']);
  assert.equal(limited?.conversationId, desk.core.runs.of(user.userId).at(-1)?.run.conversationId);

  mkdirSync(join(desk.folder, 'club'));
  await electron.answerOpenDialog([join(desk.folder, 'club')]);
  await page.evaluate(() => veskBrell.project.createFromFolder());
  await page.click(button('Add a source'));
  await page.click({ role: 'menuitem', name: 'Text…' });
  await page.type('Statutes', { role: 'textbox', name: 'Title' });
  await page.type('The club meets on Thursdays.', { role: 'textbox', name: 'Text' });
  await page.click({ role: 'combobox', name: 'Where it is used' });
  await page.click({ role: 'option', name: 'For one project' });
  await page.click('[role="dialog"] button[data-kind="primary"], dialog button[data-kind="primary"]');
  await page.waitForText('for one project only');
  await page.click(button('View'));
  await page.waitForText('The club meets on Thursdays.');

  await signOut(page);
  await signIn(page, admin);
  await page.click(button('Knowledge'));
  await page.waitForText('Letters: short');
  assert.doesNotMatch(await page.text(), /trains/);
});

test('a named agent has a chat of its own, also after a restart', async () => {
  await using desk = await setUpDesk();
  const { user } = desk.core.people;
  {
    await using application = await desk.start();
    const { page } = application;
    await signIn(page, user);
    desk.core.runs.pace(100);
    await page.click(button('Knowledge'));
    await page.click(button('New agent'));
    await page.type('Gardener', { role: 'textbox', name: 'Name' });
    await page.click(button('Save'));
    await page.waitForText('Gardener');
    await page.click('.Sidebar-places .SideRow:last-child');
    await page.waitForText('What it remembers');
    await page.click(button('Use'));
    await page.waitFor(() => document.querySelector('textarea')?.value.startsWith('Look at what is open'));
    await page.click({ role: 'textbox', name: 'Message' });
    await page.press('Control+a');
    await say(page, 'When do I sow peas?');
    assert.notEqual(await wholeAnswer(page), '');
  }
  // The chat opens at once, also while nobody can say which agents there are.
  const undo = desk.core.steer(agentAreaRoutes.list, { status: 503 });
  await using application = await desk.start();
  const { page } = application;
  await page.waitForText('When do I sow peas?');
  undo();
  assert.equal(await page.evaluate(() => document.querySelector('h1')?.textContent), 'Gardener');
});

test('a page that VeskBrell writes is compared with what it was and taken back, and leads to what belongs to it', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await page.click(button('Knowledge'));
  await page.waitForText('Worked out by VeskBrell');
  await page.click(button('View'));
  await page.waitForText('Bring the statutes.');
  await page.click(button('Changes'));
  await page.waitForText('-It meets every Thursday.');
  await page.click(button('Restore'));
  await page.waitForText('Version 3');
  await page.waitFor(() => document.querySelector('.VaultView .Markdown')?.textContent.includes('every Thursday.'));
  await page.click(button('Related notes'));
  await page.waitFor(() => document.querySelector('.GraphView-picture')?.textContent.includes('The club meets'));
});

test('a message is kept in view as a task, and closed when it is done', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  desk.core.runs.pace(100);
  await page.click(button('Add'));
  await page.click({ role: 'menuitem', name: 'Keep as a task' });
  await say(page, 'Find a venue for sixty people');
  await wholeAnswer(page);
  // The next one is none.
  await say(page, 'Thank you');
  await wholeAnswer(page);
  await page.click(button('Knowledge'));
  await page.waitForText('Your own agent');
  await page.evaluate(() => {
    const rows = [...document.querySelectorAll('.Rows > li')];
    rows
      .find(row => row.textContent.includes('Your own agent'))!
      .querySelector('button')!
      .click();
  });
  await page.waitForText('Done · kept in view');
  assert.doesNotMatch(await page.evaluate(() => document.querySelector('.PlacePage')!.textContent), /Thank you/);
  await page.click('.Rows [aria-label*="Find a venue"]');
  await page.click({ role: 'menuitem', name: 'Close' });
  await page.waitForText('Done · closed');
});

test('a folder of notes is read and followed, and written to only where the person lets that and has changed nothing', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  const { core } = desk;
  const { vaults, people, runs } = core;
  const folder = mkdtempSync(join(tmpdir(), 'notes-'));
  const note = (name: string) => join(folder, name);
  mkdirSync(note('Kitchen'));
  writeFileSync(note('Kitchen/Sourdough.md'), '# Sourdough\n');
  writeFileSync(note('Oven.md'), 'Two hours.\n');
  writeFileSync(note('list.txt'), 'No note.');
  symlinkSync('/etc', note('etc'));
  // Core finds nothing for a moment: the place comes back by itself.
  core.steer(memoryRoutes.memories, { status: 404, times: 2 });
  await signIn(page, people.user);
  runs.pace(100);
  const texts = () => {
    const [vault] = vaults.of(people.user.userId);
    return Object.fromEntries(Object.entries(vault?.notes ?? {}).map(([path, { content }]) => [path, content]));
  };
  await until('Core is asked', () => core.requests(memoryRoutes.memories).length === 2);
  await page.waitFor(() => !document.querySelector('.Sidebar-places')?.textContent.includes('Knowledge'));
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await page.click(button('Knowledge'));
  await electron.answerOpenDialog([folder]);
  await page.click(button('Connect a folder'));
  await page.waitForText('2 notes · up to date');
  await until('Both notes are read', () => Object.keys(texts()).length === 2);
  await page.waitFor(() => document.querySelector('.PlacePage')?.textContent.includes(' memories · 2 notes · '));
  writeFileSync(note('Oven.md'), 'Three hours.\n');
  await until('The change is read', () => texts()['Oven.md'] === 'Three hours.\n');
  assert.deepEqual(Object.keys(texts()).sort(), ['Kitchen/Sourdough.md', 'Oven.md']);

  await page.click(button('View'));
  await page.click({ role: 'switch', name: 'Write back to the notes' });
  await until('Writing is allowed', () => vaults.of(people.user.userId)[0]!.writeBack.enabled);
  const [vault] = vaults.of(people.user.userId);
  vaults.write(vault!, 'Lists/Flour.md', 'Buy flour\n', 'vault.write');
  // Core knows an older text of this one.
  writeFileSync(note('Kitchen/Sourdough.md'), '# My own words\n');
  vaults.write(vaults.get(vault!.sourceId)!, 'Kitchen/Sourdough.md', 'Core’s words\n', 'vault.write');
  await page.waitForText('Lists/Flour.md');
  await page.waitForText('not written: you have changed this note');
  assert.equal(readFileSync(note('Lists/Flour.md'), 'utf8'), 'Buy flour\n');
  assert.equal(readFileSync(note('Kitchen/Sourdough.md'), 'utf8'), '# My own words\n');
  await page.click(button('Undo'));
  await until('The note is taken back', () => !existsSync(note('Lists/Flour.md')));

  await electron.answerMessageBox('Disconnect');
  await page.click(more(vault!.label));
  await page.click({ role: 'menuitem', name: 'Disconnect' });
  await page.waitForText('Connect a folder of Markdown notes');
  await page.waitFor(() => document.querySelector('.PlacePage')?.textContent.includes(' memories · 0 notes · '));
  assert.deepEqual(vaults.of(people.user.userId), []);
  assert.equal(existsSync(note('Oven.md')), true);
  rmSync(folder, { recursive: true });
});
