import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const FERRY = 'Island Ferry – Timetable VeskBrell is using this';

/** As a screen reader has them. */
async function listed(page: ScenePage) {
  const { nodes } = await page.protocol('Accessibility.getFullAXTree');
  const list = nodes.find(({ role, name }) => role?.value === 'tablist' && name?.value === 'Tabs');
  const within = nodes.filter(({ nodeId }) => list?.childIds?.includes(nodeId));
  return within.map(({ role, name }) => `${role?.value} ${name?.value}`);
}

async function asks(page: ScenePage, channel: string, wanted: unknown[]) {
  await page.waitFor(name => fake.asked.some(([asked]) => asked === name), channel);
  assert.deepEqual((await page.asked(channel)).at(-1), wanted);
}

test('the pages of the browser are tabs of the pane, and the browser goes with its last one', async () => {
  const page = await pages.open({ scene: 'browser-assistant', width: 1280 });
  await page.waitFor(() => document.querySelectorAll('.TabStrip [role=tab]').length === 3);
  assert.deepEqual(await listed(page), [`tab ${FERRY}`, 'tab Hotel Harbour', 'tab The Morning News']);

  // Whoever goes through them by keyboard loads none on the way.
  await page.evaluate(() => document.querySelector<HTMLElement>('.TabStrip [role=tab]')!.focus());
  await page.press('Enter');
  await page.press('ArrowRight');
  await page.press('ArrowRight');
  await page.press('Enter');
  await asks(page, 'inAppBrowser:activateTab', ['t3']);
  assert.equal((await page.asked('inAppBrowser:activateTab')).length, 2);
  // The mouse leaves the focus in the message, and its shortcuts mean the browser until something is written there.
  const scope = async () => (await page.asked('inAppBrowser:setKeyboardScope')).at(-1);
  await page.click({ role: 'tab', name: FERRY });
  assert.deepEqual(await scope(), [true]);
  await page.type('a');
  assert.deepEqual(await scope(), [false]);
  await page.emit('app:menuCommand', { command: 'writeOn' });
  await page.waitFor(() => document.activeElement?.matches('.Composer textarea'));
  assert.deepEqual(await scope(), [true], 'they read a page');
  await page.click({ role: 'tab', name: FERRY });
  await page.press('Control+l');
  await page.waitFor(() => document.activeElement?.matches('.Address input'));

  await page.answer('contextMenu:popup', 'browser');
  await page.click({ role: 'button', name: 'Open…' });
  await asks(page, 'inAppBrowser:openTab', [{ url: '', background: false }]);

  const close = { role: 'button', name: 'Close “Island Ferry – Timetable”' };
  await page.click(close);
  await asks(page, 'inAppBrowser:closeTab', ['t1']);
  assert.equal(await page.evaluate(() => document.querySelector('.PaneBar') !== null), true);
  const snapshot = await page.evaluate(async () => fake.answers['inAppBrowser:snapshot']!() as never);
  const { tabs } = snapshot as { tabs: unknown[] };
  // Another page comes in it, its chat gets a title, and the work is done.
  const placeOfClose = () =>
    page.evaluate(() => document.querySelector('.PaneTab > .PaneTab-close')!.getBoundingClientRect().x);
  const before = await placeOfClose();
  const renamed = [{ ...(tabs[0] as object), title: 'Ferry' }, ...tabs.slice(1)];
  const [group] = (snapshot as { groups: object[] }).groups;
  const groups = [{ ...group, name: 'Vesk', taskState: 'done' }];
  const anew = { ...(snapshot as object), revision: 2, tabs: renamed, groups };
  await page.emit('inAppBrowser:event' as never, { kind: 'snapshot', snapshot: anew } as never);
  await page.waitFor(() => document.querySelector('.PaneTab span')?.textContent === 'Ferry');
  assert.equal(await page.evaluate(() => document.querySelector('.TabStrip > .PaneTab-close') !== null), true);
  assert.equal(await placeOfClose(), before);
  const [name, chat] = await page.evaluate(() =>
    ['.TabStrip-group', '.PageHeader-title'].map(one => document.querySelector(one)?.textContent),
  );
  assert.equal(name, chat, 'a chat without a title has one name everywhere');
  const left = { ...(snapshot as object), revision: 3, tabs: tabs.slice(0, 1), groups: [] };
  await page.emit('inAppBrowser:event' as never, { kind: 'snapshot', snapshot: left } as never);
  await page.waitFor(() => document.querySelectorAll('.TabStrip [role=tab]').length === 1);
  await page.click(close);
  await page.waitFor(() => document.querySelector('.PaneBar') === null);
  await page.close();
});

test('among many pages the one in sight and the way back to the chat are seen, and who closes the last by its key writes on', async () => {
  const page = await pages.open({ scene: 'browser-assistant', width: 1280 });
  await page.waitFor(() => document.querySelectorAll('.TabStrip [role=tab]').length === 3);
  const snapshot = await page.evaluate(async () => fake.answers['inAppBrowser:snapshot']!() as never);
  const { tabs } = snapshot as { tabs: object[] };
  const many = Array.from({ length: 40 }, (_, at) => ({ ...tabs[1], tabId: `m${at}`, groupId: null }));
  const tell = (revision: number, all: object[], activeTabId: string | null) => {
    const next = { ...(snapshot as object), revision, tabs: all, groups: [], activeTabId };
    return page.emit('inAppBrowser:event' as never, { kind: 'snapshot', snapshot: next } as never);
  };
  await tell(2, many, 'm30');
  const areSeen = (count: number) =>
    page.waitFor(wanted => {
      const row = document.querySelector('.PaneBar-tabs')!.getBoundingClientRect();
      const isSeen = (tab: Element) => {
        const { left, right } = tab.getBoundingClientRect();
        return left >= row.left && right <= row.right;
      };
      const shown = document.querySelector('.PaneBar [aria-selected="true"]')!;
      const all = document.querySelectorAll('.PaneBar [role=tab]');
      return all.length === wanted && isSeen(all[0]!) === (wanted === 41) && isSeen(shown);
    }, count);
  await areSeen(40);
  await page.protocol('Emulation.setDeviceMetricsOverride', {
    width: 700,
    height: 760,
    deviceScaleFactor: 1,
    mobile: false,
  });
  await areSeen(41);

  await page.click({ role: 'textbox', name: 'Address or search' });
  await tell(3, [], null);
  await page.waitFor(() => document.activeElement?.matches('.Composer textarea'));
  await page.close();
});

test('whoever names a group writes on while a page in it changes its title', async () => {
  const page = await pages.open({ scene: 'browser-assistant', width: 1280 });
  await page.answer('contextMenu:popup', 'rename');
  await page.click('.TabStrip-group', { button: 'right' });
  await page.waitFor(() => document.activeElement?.matches('input.TabStrip-group'));
  await page.type('Tr');
  const snapshot = (await page.evaluate(async () => fake.answers['inAppBrowser:snapshot']!() as never)) as object;
  const tabs = (snapshot as { tabs: object[] }).tabs.map(tab => ({ ...tab, title: 'Ferry' }));
  await page.emit(
    'inAppBrowser:event' as never,
    { kind: 'snapshot', snapshot: { ...snapshot, revision: 2, tabs } } as never,
  );
  await page.waitFor(() => document.querySelector('.PaneTab span')?.textContent === 'Ferry');
  await page.type('ip');
  assert.equal(
    await page.evaluate(() => document.querySelector<HTMLInputElement>('input.TabStrip-group')?.value),
    'Trip',
  );
  await page.close();
});

test('only who has just opened a tab writes its address', async () => {
  const page = await pages.open({ scene: 'browser-new', width: 1700 });
  await page.waitFor(() => document.querySelector('.Address input') !== null);
  await page.type('a', '.Composer-field');
  for (const chat of ['c1', 'c0']) await page.click(`[data-conversation="${chat}"]`);
  await page.waitFor(() => document.querySelector('.Address input') !== null);
  await page.drawn();
  await page.type('b');
  assert.equal(await page.evaluate(() => document.querySelector('textarea')!.value), 'ab');

  const snapshot = (await page.evaluate(async () => fake.answers['inAppBrowser:snapshot']!() as never)) as {
    tabs: object[];
  };
  const tabs = [...snapshot.tabs, { ...snapshot.tabs[0], tabId: 'new' }];
  const next = { ...snapshot, revision: 2, tabs, activeTabId: 'new' };
  await page.emit('inAppBrowser:event' as never, { kind: 'snapshot', snapshot: next } as never);
  await page.waitFor(() => document.activeElement?.matches('.Address input'));
  await page.close();
});
