import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../shared/testing/until.ts';
import { CONNECTOR_HOST, ISSUER, openConnectorSite, SIGN_IN_HOST } from '../stand-ins/connectors/connectorSite.ts';
import { visitSignIn } from '../stand-ins/connectors/visitor.ts';
import type { WindowApi } from '../window-contract/api.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { say, signIn, signOut, wholeAnswer } from './testing/person.ts';

declare const veskBrell: WindowApi;

/** All that the application has written anywhere in its folder. */
const writtenIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    // One that is being written goes by another name until it is whole.
    .filter(one => one.isFile() && !one.name.endsWith('.tmp'))
    .map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1'))
    .join('\n');

/** In the environment, as other programs are told of it. */
const IMPORTED = 'key-of-the-notes-4711';

/** Their buttons also say how things stand. */
const pressRow = (page: Page, begin: string) =>
  page.waitFor(text => {
    const row = [...document.querySelectorAll('button')].find(one => one.textContent?.startsWith(text));
    row?.click();
    return row !== undefined;
  }, begin);

async function openNotes(page: Page) {
  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await pressRow(page, 'Connectors and skills');
  await pressRow(page, 'Notes');
}

test('a person signs in to a connector, uses it for longer than its token lasts, and signs out', async () => {
  await using site = await openConnectorSite();
  await using desk = await setUpDesk({ connectorSite: site });
  const trusted = join(desk.folder, 'authority.pem');
  writeFileSync(trusted, site.ca, { mode: 0o644 });
  const home = join(desk.folder, 'home');
  mkdirSync(home, { recursive: true });
  const env = { KEY: `$\{NOTES_KEY}`, OTHER_KEY: `$\{NOT_THERE}` };
  const mcpServers = { membership: { command: 'club-members', env } };
  writeFileSync(join(home, '.claude.json'), JSON.stringify({ mcpServers }));
  await using application = await desk.start({
    onMac: true,
    sites: { [CONNECTOR_HOST]: site.port, [SIGN_IN_HOST]: site.port },
    env: { NODE_EXTRA_CA_CERTS: trusted, NOTES_KEY: IMPORTED },
  });
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');

  await say(page, '/connector');
  assert.match(await wholeAnswer(page), /wants you to sign in first/);

  await openNotes(page);
  await page.waitForText('Sign in to use it.');
  await page.click({ role: 'button', name: 'Sign in' });
  const opened = await electron.nextCall('shell.openExternal');
  await page.waitForText('Go on in your browser.');
  // A browser that knows none of the names here reaches the page by a number.
  const visit = await visitSignIn(String(opened.args[0]).replace(ISSUER, site.signInUrl), site);
  assert.equal(visit.status, 200);
  await page.waitForText(`Signed in at ${SIGN_IN_HOST}`);
  await page.click({ role: 'button', name: 'Allow 1 tool' });

  // Nobody but the keychain gets what another program reads from the environment.
  await page.click({ role: 'button', name: 'Import…' });
  await page.click({ role: 'checkbox', name: 'membership club-members · From ~/.claude.json' });
  await page.click({ role: 'button', name: 'Import 1 connector' });
  await page.waitForText('One connector was imported.');
  const isKept = () => writtenIn(join(desk.folder, 'user-data-keychain')).includes(IMPORTED);
  assert(isKept());

  site.authorization.endTokens();
  await page.press('Control+n');
  await say(page, '/connector');
  assert.match(await wholeAnswer(page), /3 notes of mia@example.com/);
  assert.equal(site.authorization.counts.refreshed, 1);

  // Whoever uses this computer next has a connector of the same name, and is signed in to nothing.
  const ben = { email: 'ben@veskbrell.test', password: 'another-secret' };
  desk.core.accounts.create({ ...ben, name: 'Ben', planId: 'pro', madeUp: true });
  await signOut(page);
  await signIn(page, ben);
  await say(page, '/connector');
  assert.match(await wholeAnswer(page), /wants you to sign in first/);
  await signOut(page);
  await signIn(page, desk.core.people.user);

  await openNotes(page);
  await page.waitForText(`Signed in at ${SIGN_IN_HOST}`);

  // The service signs people in to what runs in the cloud, and the browser goes back there.
  await pressRow(page, 'Bookkeeping');
  await page.waitForText('bookkeeping.example');
  await page.click({ role: 'button', name: 'Sign in' });
  await page.click({ role: 'button', name: 'Continue in the browser' });
  const { args, number } = await electron.nextCall('shell.openExternal', opened.number);
  assert.equal((await visitSignIn(String(args[0]), site)).status, 200);
  await page.waitForText(`Signed in at ${SIGN_IN_HOST}`);
  await page.click({ role: 'button', name: 'Sign out' });
  await page.waitForText('Sign in to use it.');

  await pressRow(page, 'Notes');
  await page.click({ role: 'button', name: 'Sign out' });
  await page.waitForText('Sign in to use it.');
  assert.equal(site.authorization.counts.revoked, 3);

  // Whoever removes it while signed in leaves nothing signed in.
  await page.click({ role: 'button', name: 'Sign in' });
  const again = await electron.nextCall('shell.openExternal', number);
  await visitSignIn(String(again.args[0]), site);
  await page.waitForText(`Signed in at ${SIGN_IN_HOST}`);
  await electron.answerMessageBox('Remove');
  await page.click({ role: 'button', name: 'Remove' });
  await page.waitFor(() => !document.body.textContent.includes('notes.example.com'));
  assert.equal(site.authorization.counts.revoked, 5);

  await pressRow(page, 'membership');
  // One of its keys was found, and the other one nowhere.
  await page.waitForText('There is a value');
  await page.waitForText('Value of OTHER_KEY');
  await electron.answerMessageBox('Remove');
  await page.click({ role: 'button', name: 'Remove' });
  // It can be imported again.
  await page.waitFor(
    () => ![...document.querySelectorAll('button')].some(one => one.textContent.startsWith('membership')),
  );
  await until('Its login is thrown away', () => !isKept());
  const told = application.output() + writtenIn(join(desk.folder, 'user-data'));
  assert(site.authorization.issued.length > 4);
  const leaked = [IMPORTED, ...site.authorization.issued].filter(secret => told.includes(secret));
  assert.deepEqual(leaked, []);
});
