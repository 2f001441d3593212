import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { agentKernelDirectoryRoutes, capabilityCatalogRoutes } from '../core-contracts/mcp/capabilityRoutes.ts';
import { mcpClientRoutes, mcpConfigurationRoutes } from '../core-contracts/mcp/kernelRoutes.ts';
import { kernelSkillRoutes } from '../core-contracts/mcp/skillRoutes.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { closeView, signIn } from './testing/person.ts';

declare const veskBrell: WindowApi;

const button = (name: string) => ({ role: 'button', name });
const field = (name: string) => ({ role: 'textbox', name });

async function openSettings(page: Page, name: string) {
  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await page.click(button(name));
}
/** The row of a connector or a skill, as it reads. */
const row = (page: Page, begin: string, text: string) =>
  page.waitFor(
    (name, wanted) =>
      [...document.querySelectorAll<HTMLElement>('.Rows > li')].some(
        one => one.textContent.startsWith(name) && one.textContent.includes(wanted),
      ),
    begin,
    text,
  );

test('a person finds a connector, installs it, chooses what it may do, looks at its log, turns it off and removes it', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await openSettings(page, 'Connectors and skills 2 waiting for you');

  await page.click(button('Find more'));
  await page.type('library', { role: 'searchbox', name: 'Search connectors' });
  // A press on the list from before the search would end on the one that takes its place.
  await page.waitFor(() => {
    const found = [...document.querySelectorAll('.ConnectorBody .Row')];
    return found.length > 0 && found.every(one => one.textContent.includes('City library'));
  });
  await page.click(button('City library Finds, reserves and extends books'));
  await page.type('library.example', field('Sites it may reach'));
  await page.click(button('Continue'));
  await page.waitForText('@coast/library 1.2.0');
  await page.click(button('Install'));
  await row(page, 'City library', 'Your turn');

  await page.click({ role: 'checkbox', name: 'Write Changes or adds an entry' });
  await page.click(button('Allow 2 tools'));
  await row(page, 'City library', 'On this computer · 2 tools');
  await page.click(button('Show'));
  await page.waitForText('Offered 3 tools');
  // What it may reach has changed, so it has to be allowed anew.
  await page.type(', books.example', field('Sites it may reach'));
  await page.click(button('Save'));
  await row(page, 'City library', 'choose what it may do');

  await page.click({ role: 'switch', name: 'Use City library' });
  await row(page, 'City library', 'Switched off');
  await electron.answerMessageBox('Remove');
  await page.click(button('Remove'));
  await page.waitFor(() => !document.body.textContent.includes('City library'));
  const account = desk.core.accounts.get(desk.core.people.user.userId)!;
  assert.equal(desk.core.connectors.byServer(account, 'coast-library'), undefined);
});

test('what a person sees when Core refuses a connector, is away, or answers late', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await openSettings(page, 'Connectors and skills 2 waiting for you');

  await page.click(button('Add'));
  await page.type('Notes', field('Name'));
  await page.type('http://notes.example/mcp', field('Address'));
  await page.click('.ConnectorBody form button[type="submit"]');
  await page.waitForText('The address has to begin with https://.');
  // Who types the next one while one is added goes on with it.
  const added = Promise.withResolvers<void>();
  const isAdding = ({ method, path }: { method: string; path: string }) =>
    method === 'POST' && path.endsWith('/configs');
  desk.core.steerAll({ until: added.promise, times: 1, when: isAdding });
  await page.click(field('Address'));
  await page.press('Control+a');
  await page.type('notes.example/mcp');
  // A look at the other kinds takes nothing away, and what it is called holds for all.
  await page.click({ role: 'tab', name: 'Program' });
  const typed = () => Array.from(document.querySelectorAll<HTMLInputElement>('.ConnectorBody input'), one => one.value);
  assert.deepEqual(await page.evaluate(typed), ['Notes', '', '']);
  await page.click({ role: 'tab', name: 'Web address' });
  await page.click(field('Address'));
  await page.press('Enter');
  await desk.core.requestTo(mcpConfigurationRoutes.configs, isAdding);
  await page.click(field('Name'));
  await page.press('Control+a');
  await page.type('Tides');
  added.resolve();
  await row(page, 'Notes', '');
  assert.equal(
    await page.evaluate(() => document.querySelector<HTMLInputElement>('.ConnectorBody input')?.value),
    'Tides',
  );

  // A package with several programs: the person says which, and can change their mind.
  await page.click({ role: 'tab', name: 'Package' });
  await page.type('@club/notes-suite', field('Package on npm'));
  await page.click(button('Continue'));
  await page.waitForText('Choose the one to start.');
  for (const name of ['reader', 'writer']) {
    await page.click({ role: 'combobox', name: 'Program to start' });
    await page.click({ role: 'option', name });
    await page.click(button('Continue'));
    await page.waitFor(run => [...document.querySelectorAll('dd')].some(one => one.textContent === run), name);
  }

  // Refused: it stays as it was, and says so.
  const { servers } = mcpClientRoutes;
  const { configEnabled, configs } = mcpConfigurationRoutes;
  desk.core.steer(configEnabled, { status: 409, times: 1 });
  await page.click({ role: 'switch', name: 'Use Club archive' });
  await page.waitForText('Nothing was changed. Please try again.');
  await row(page, 'Club archive', '3 tools');

  // Away: what was known stays, beside a way to ask again. Once the network is back, nobody has to ask.
  for (const comeBack of [
    () => page.click(button('Try again')),
    () => page.evaluate(() => dispatchEvent(new Event('online'))),
  ]) {
    const stops = [servers, configs].map(route => desk.core.steer(route, { status: 503 }));
    await page.click(button('Models'));
    await page.click(button('Connectors and skills 2 waiting for you'));
    await page.waitForText('Try again');
    await row(page, 'Club archive', '3 tools');
    for (const stop of stops) stop();
    await comeBack();
    await page.waitFor(() => !document.body.textContent.includes('Try again'));
  }

  // Late: the answer of an earlier look never covers what came after it.
  const late = Promise.withResolvers<void>();
  desk.core.steer(configs, { until: late.promise, times: 1 });
  await page.click(button('Models'));
  await page.click(button('Connectors and skills 2 waiting for you'));
  await page.click({ role: 'switch', name: 'Use Club archive' });
  await row(page, 'Club archive', 'Switched off');
  late.resolve();
  await page.click(button('Models'));
  await page.click(button('Connectors and skills 2 waiting for you'));
  await row(page, 'Club archive', 'Switched off');

  // A key that is typed while another one is saved stays, to be saved as well.
  const { configCredential } = mcpConfigurationRoutes;
  const answered = Promise.withResolvers<void>();
  desk.core.steer(configCredential, { until: answered.promise, times: 1 });
  await page.click('.Rows > li:has([aria-label="Use Weather station"]) .Row-press');
  await page.type('the-old-one', field('Value of X-Api-Key'));
  await page.press('Enter');
  await page.type('the-new-one');
  answered.resolve();
  await page.waitFor(() => document.querySelector('.ConnectorBody-form [aria-busy]') === null);
  await page.press('Enter');
  await page.waitForText('There is a value');
  const keys = desk.core.requests(configCredential).map(({ text }) => JSON.parse(text).value);
  assert.deepEqual(keys, ['the-old-one', 'the-new-one']);

  // A connector in the cloud does not answer, until somebody tries again.
  const { userId } = desk.core.people.user;
  const calendar = desk.core.connectors.byServer(desk.core.accounts.get(userId)!, 'calendar')!;
  desk.core.connectors.allow(userId, calendar, [{ name: 'search', sideEffectClass: 'read' }]);
  desk.core.connectors.update(calendar, { status: 'unreachable' });
  await page.click(button('Models'));
  await page.click(button('Connectors and skills 2 waiting for you'));
  await page.click(button('Calendar Doesn’t answer'));
  desk.core.steer(capabilityCatalogRoutes.endpointAction, { status: 502, times: 1 });
  await page.click(button('Try again'));
  await page.waitForText('It still can’t be reached.');
  await page.click(button('Try again'));
  await row(page, 'Calendar', '1 tool');
});

test('a person takes over what other programs use, and writes, checks, switches and deletes a skill', async () => {
  await using desk = await setUpDesk();
  const home = join(desk.folder, 'home');
  mkdirSync(home, { recursive: true });
  const maps = { type: 'http', url: 'https://maps.example/mcp', headers: { Authorization: 'Bearer a-secret-of-mine' } };
  const mcpServers = { maps, shell: { command: 'bash', args: ['-c', 'true'] } };
  writeFileSync(join(home, '.claude.json'), JSON.stringify({ mcpServers }));
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await openSettings(page, 'Connectors and skills 2 waiting for you');

  await page.click(button('Import…'));
  await page.click('.ConnectorTools li:first-child input');
  await page.click(button('Import 1 connector'));
  await page.waitForText('One connector was imported.');
  await row(page, 'maps', 'choose what it may do');
  const account = desk.core.accounts.get(desk.core.people.user.userId)!;
  assert.equal(desk.core.connectors.byServer(account, 'maps')?.credentials[0]?.configured, true);
  // The key went from its file to Core, past the page.
  assert.equal(await page.evaluate(() => document.documentElement.outerHTML.includes('a-secret-of-mine')), false);
  assert.equal(application.output().includes('a-secret-of-mine'), false);

  // It is a copy, and says so once the program that it came from uses another.
  writeFileSync(join(home, '.claude.json'), JSON.stringify({ mcpServers: { maps: { ...maps, headers: {} } } }));
  await page.click(button('Show the connectors'));
  await page.click(button('Models'));
  await page.click(button('Connectors and skills 3 waiting for you'));
  await page.click(button('maps New: choose what it may do'));
  await page.click(button('Import it again…'));
  await page.waitForText('Changed since: import it again');

  await page.click(button('New skill'));
  await page.type('Packing list', field('Name'));
  await page.type('When I travel', field('When to use it'));
  await page.type('Use !`date` first.', field('What to do'));
  await page.waitForText('These have no effect: !command');
  // What is written outlives its tab.
  await closeView(page);
  await page.click(button('New skill'));
  await page.waitForText('These have no effect: !command');
  await page.click(button('Save the skill'));
  await row(page, 'Packing list', 'Yours');
  await page.click({ role: 'switch', name: 'Use Packing list' });
  await page.click(button('Packing list Yours'));
  await page.click(button('Edit'));
  // What was written here is there again.
  await page.waitFor(() => document.querySelector('textarea')?.value.startsWith('Use !`date` first.'));
  desk.core.steer(kernelSkillRoutes.list, { status: 409, when: ({ method }) => method === 'PUT', times: 1 });
  await page.click(button('Save the skill'));
  await page.waitForText('This skill has changed in the meantime.');

  await page.click(button('Packing list Yours'));
  await electron.answerMessageBox('Delete');
  await page.click(button('Delete'));
  await page.waitFor(
    () => ![...document.querySelectorAll('.Row-press')].some(one => one.textContent?.includes('Packing')),
  );
});

test('a connector that a folder brings along can serve its project alone, and a package can be installed instead', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const folder = join(desk.folder, 'club');
  mkdirSync(folder);
  const tides = { command: 'npx', args: ['-y', '@coast/tides@1.2.0', '--metric'] };
  const server = fileURLToPath(import.meta.resolve('@modelcontextprotocol/server-everything/dist/index.js'));
  const mcpServers = { maps: { command: process.execPath, args: [server, 'stdio'] }, tides };
  writeFileSync(join(folder, '.mcp.json'), JSON.stringify({ mcpServers }));
  await page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');
  await electron.answerOpenDialog([folder]);
  await page.evaluate(() => veskBrell.localRunner.bindFolder());
  await page.waitFor(async () => (await veskBrell.localRunner.listBindings())[0]?.projectId);
  await openSettings(page, 'Connectors and skills 2 waiting for you');

  await page.click(button('Import…'));
  await page.click('.ConnectorTools li:first-child input');
  await page.click({ role: 'combobox', name: 'For' });
  await page.click('.Select-list [role="option"]:last-child');
  await page.click(button('Import 1 connector'));
  await page.waitForText('One connector was imported.');
  await page.click(button('Show the connectors'));
  await row(page, 'maps', 'choose what it may do');
  await page.click('.Rows > li:has(.CatalogList-turn):last-of-type .Row-press');
  await page.click(button('Allow 9 tools'));
  await row(page, 'maps', '9 tools');
  await page.click(button('Show'));
  await page.waitForText('Offered 14 tools');

  await page.click(button('Import…'));
  await page.click(button('Have VeskBrell install it instead…'));
  await page.click(button('Continue'));
  await page.waitForText('@coast/tides 1.2.0');
  await page.click(button('Install'));
  await row(page, 'tides', 'Your turn');
});

test('a skill comes from a folder, and one of VeskBrell’s own goes into a project', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const folder = join(desk.folder, 'club');
  mkdirSync(folder);
  await page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');
  await electron.answerOpenDialog([folder]);
  await page.evaluate(() => veskBrell.localRunner.bindFolder());
  await openSettings(page, 'Connectors and skills 2 waiting for you');

  // The browser of the tests can't choose whole folders.
  const choose = (description: string) =>
    page.evaluate(when => {
      const input = document.querySelector<HTMLInputElement>('input[webkitdirectory]')!;
      const chosen = new DataTransfer();
      const head = `---\nname: trip-plan\ndescription: ${when}\n---\n`;
      for (const [path, text] of [
        ['trip-plan/SKILL.md', `${head}Plan it.`],
        ['trip-plan/notes/list.md', 'Socks'],
        ['trip-plan/.DS_Store', '\u0000'],
      ] as const) {
        chosen.items.add(new File([text], path));
      }
      Object.defineProperty(File.prototype, 'webkitRelativePath', {
        configurable: true,
        get(this: File) {
          return this.name.replaceAll(':', '/');
        },
      });
      input.files = chosen.files;
      input.dispatchEvent(new Event('change', { bubbles: true }));
    }, description);
  await page.click(button('New skill'));
  await page.type('Too long', field('Name'));
  await page.type('Never', field('When to use it'));
  await page.click(field('What to do'));
  await page.protocol('Input.insertText', { text: 'x'.repeat(80_000) });
  await page.waitForText('This skill is too large.');
  assert.equal(await page.evaluate(() => document.querySelector('textarea')?.value.length), 80_000);
  await page.click(button('Discard changes'));
  await page.waitForText('Import a folder…');
  await choose('When I travel');
  await row(page, 'Trip plan', 'Yours');
  await page.click(button('New skill'));
  await page.waitForText('Import a folder…');
  await choose('Another one');
  await page.waitForText('There is a skill of this name already.');

  await page.click(button('Letters Built in'));
  await electron.answerMenu(folder);
  await page.click(button('Copy to a project…'));
  await row(page, 'Letters', 'On your computer');
});

test('a person sees which tools there are, and says what may be used in long tasks', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await openSettings(page, 'Connectors and skills 2 waiting for you');
  const isOn = (wanted: boolean) =>
    page.waitFor(
      on => document.querySelector('[aria-label="Use skills"]')?.getAttribute('aria-checked') === String(on),
      wanted,
    );

  // Refused: the switch stays where it was.
  desk.core.steer(agentKernelDirectoryRoutes.tool, { status: 403, times: 1 });
  await page.click({ role: 'switch', name: 'Use skills' });
  await page.waitForText('Nothing was changed. Please try again.');
  await isOn(false);
  await page.click({ role: 'switch', name: 'Use skills' });
  await isOn(true);

  await page.click(button('All tools'));
  await page.waitForText('Letters');
  await page.click({ role: 'switch', name: 'Show basic tools too' });
  await page.click(button('Search the web Finds pages for what you ask'));
  await page.waitForText('Works in every chat');
  await page.click(button('Back to the list'));
  await page.click(button('Letters Writes letters in the tone that fits'));
  await page.click({ role: 'switch', name: 'Use Letters' });
  await page.click(button('Back to the list'));
  await row(page, 'Letters', 'Off');

  await page.click(button('Back to the chat'));
  await page.click(button('Packing for the coast'));
  await page.click('.PageHeader button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Tools…' });
  await page.waitForText('You have not allowed it');
});
