import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import type { ViewPlacement } from '../../window-contract/requests/views/views.ts';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const tab = (name: string) => ({ role: 'tab', name });
const button = (name: string) => ({ role: 'button', name });
const resize = (page: ScenePage, width: number) =>
  page.protocol('Emulation.setDeviceMetricsOverride', { width, height: 760, deviceScaleFactor: 1, mobile: false });
const appears = (page: ScenePage, selector: string) =>
  page.waitFor(wanted => document.querySelector(wanted) !== null, selector);
const disappears = (page: ScenePage, selector: string) =>
  page.waitFor(wanted => document.querySelector(wanted) === null, selector);
/** The newest word about the native view, once it says this. */
const placed = (page: ScenePage, wanted: Partial<ViewPlacement>) =>
  page.waitFor(expected => {
    const [, , newest] = fake.asked.findLast(([channel]) => channel === 'view:place') ?? [];
    const fits = Object.entries(expected).every(
      ([key, value]) => JSON.stringify((newest as never)?.[key]) === JSON.stringify(value),
    );
    return fits && (newest as ViewPlacement);
  }, wanted);

test('nothing of the page is hidden by a native view, and none stays away or frozen', async () => {
  const page = await pages.open({ scene: 'pane-site', width: 1280 });
  const bounds = { x: 600, y: 132, width: 680, height: 628 };
  await placed(page, { bounds, isShown: true, isObscured: false });

  // A menu that does not reach it leaves it alone.
  await page.click(button('Show sidebar'));
  await placed(page, { bounds: { ...bounds, x: 700, width: 580 }, isObscured: false });
  await page.click('.AccountButton');
  await appears(page, '.Menu');
  await placed(page, { isObscured: false });
  await page.press('Escape');

  await page.answer('view:place', { success: true, snapshot: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=' });
  await resize(page, 900);
  await page.click(button('Show sidebar'));
  await placed(page, { isObscured: true });
  await appears(page, '.ViewPlace > img');
  await page.press('Escape');
  await placed(page, { isObscured: false, isShown: true });
  await disappears(page, '.ViewPlace > img');

  await page.click(tab('Sourdough'));
  await placed(page, { isShown: false });
  await page.click(tab('Island Ferry VeskBrell is using this'));
  await placed(page, { isShown: true });
  await page.emit('app:menuCommand', { command: 'newChat' });
  await placed(page, { isShown: false });
  await page.close();
});

test('what was typed and scrolled is there again after another tab, another chat and a narrow window', async () => {
  const page = await pages.open({ scene: 'pane-notes', width: 1280 });
  await appears(page, '[aria-label="A note"]');
  await page.click('[aria-label="A note"]');
  await page.type('Rye');
  await page.evaluate(() => document.querySelector('.Pane-view')!.scrollTo(0, 300));
  const isAsLeft = () =>
    page.waitFor(() => {
      const view = [...document.querySelectorAll<HTMLElement>('.Pane-view')].find(one => one.checkVisibility());
      return view?.scrollTop === 300 && view.querySelector('input')?.value === 'Rye';
    });
  await page.click(tab('Island Ferry VeskBrell is using this'));
  await page.click(tab('Sourdough'));
  await isAsLeft();
  await page.click(button('Show sidebar'));
  await page.click('[data-conversation="c1"]');
  await disappears(page, '.PaneBar');
  await page.click('[data-conversation="c0"]');
  await isAsLeft();
  await resize(page, 760);
  await isAsLeft();
  // The chat is the first tab then, and its field is always there.
  await page.click(tab('Moving to Lisbon in May'));
  await page.waitFor(() => document.querySelector('.ChatPage')?.checkVisibility({ visibilityProperty: true }) === true);
  await page.click('textarea');
  await page.type('Hello');
  await page.click(tab('Sourdough'));
  await isAsLeft();
  assert.equal(await page.evaluate(() => document.querySelector('textarea')?.value), 'Hello');
  await page.close();
});

test('an empty pane offers what can be looked at beside the chat, and a view without a folder lets one be chosen', async () => {
  const page = await pages.open({ scene: 'pane-empty', width: 1280 });
  await appears(page, '.FolderRows li:nth-child(2)');
  await page.evaluate(() => document.querySelector<HTMLElement>('.FolderRows li:nth-child(2) button')!.focus());
  await page.press('Enter');
  await appears(page, '.ChangesView-differences');
  await page.waitFor(
    () => document.activeElement?.closest('.Pane') && !document.activeElement.matches('[data-toggles]'),
  );
  await page.click(button('Close “Changes and undo”'));
  await page.emit('app:menuCommand', { command: 'togglePane' });
  await page.click(button('Start a chat in sailing-club'));
  await page.waitFor(() => fake.asked.some(([channel]) => channel === 'conversation:create'));
  const asked = await page.asked('conversation:create');
  assert.equal(typeof asked[0]?.[1], 'string', 'the project of the folder');
  await page.close();

  const stopped = await pages.open({ scene: 'pane-empty-no-runner', width: 1280 });
  await stopped.click(button('Restart'));
  await stopped.waitFor(() => fake.asked.some(([channel]) => channel === 'localRunner:restart'));
  await stopped.waitForText('3 files changed');
  const [{ rootId }] = (await stopped.evaluate(async () => fake.answers['localRunner:listBindings']!() as never)) as [
    { rootId: string },
  ];
  await stopped.answer('localRunner:listChanges', { ok: true, value: [] });
  await stopped.perform({ emit: ['localRunner:changes', { rootId, runId: 'r2', source: 'broker' }] });
  await stopped.waitFor(() => !document.body.textContent.includes('3 files changed'));
  await stopped.close();

  const other = await pages.open({ scene: 'view-no-folder', width: 1280 });
  const folder = await other.evaluate(async () => fake.answers['localRunner:listBindings']!() as never);
  await other.answer('contextMenu:popup', (folder as { rootId: string }[])[0]!.rootId);
  await other.click(button('Choose a folder…'));
  await appears(other, '.FilesView-list');
  await other.close();
});
