import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mcpClientRoutes, mcpConfigurationRoutes } from '../core-contracts/mcp/kernelRoutes.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { signIn } from './testing/person.ts';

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
      [...document.querySelectorAll<HTMLElement>('.CatalogList > li')].some(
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

  // Refused: it stays as it was, and says so.
  const { servers } = mcpClientRoutes;
  const { configEnabled, configs } = mcpConfigurationRoutes;
  desk.core.steer(configEnabled, { status: 503, times: 1 });
  await page.click({ role: 'switch', name: 'Use Club archive' });
  await page.waitForText('Nothing was changed. Please try again.');
  await row(page, 'Club archive', '3 tools');

  // Away: what was known stays, beside a way to ask again.
  const stops = [servers, configs].map(route => desk.core.steer(route, { status: 503 }));
  await page.click(button('Models'));
  await page.click(button('Connectors and skills 2 waiting for you'));
  await page.waitForText('Try again');
  await row(page, 'Club archive', '3 tools');
  for (const stop of stops) stop();
  await page.click(button('Try again'));
  await page.waitFor(() => !document.body.textContent.includes('Try again'));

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
});
