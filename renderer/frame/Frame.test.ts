import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages } from '../testing/pages.ts';
import type { Step } from '../testing/scenes.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const FOCUSED = 'document.activeElement.dataset.conversation';
const titled = (id: string) => `document.querySelector('[data-conversation="${id}"]')?.textContent`;
const open = (id: string): Step => ({ click: `[data-conversation="${id}"]` });

test('the list of conversations is used by keyboard alone', async () => {
  const page = await pages.open({ scene: 'frame' });
  const asked = () => page.evaluate<unknown[][]>('fake.asked');
  await page.evaluate(`fake.answers['conversation:updateMetadata'] = async (id, changes) => {
    const session = (await fake.answers['conversation:list']()).find(one => one.id === id);
    return { success: true, session: { ...session, label: changes.title } };
  }`);
  await page.evaluate(`fake.answers['conversation:delete'] = () => ({ success: true })`);
  await page.performs(open('c1'), { press: 'ArrowDown' });
  assert.equal(await page.evaluate(FOCUSED), 'c2');

  await page.performs({ press: 'F2' }, { type: 'Rent' }, { press: 'Escape' });
  assert.ok(await page.until(`${FOCUSED} === 'c2' && ${titled('c2')} === 'Draft the letter to the landlord'`));
  await page.performs({ press: 'F2' }, { type: 'Rent' }, { press: 'Enter' });
  assert.ok(await page.until(`${FOCUSED} === 'c2' && ${titled('c2')} === 'Rent'`), 'renamed, and still in the list');
  const renamed = (await asked()).filter(([channel]) => channel === 'conversation:updateMetadata');
  assert.deepEqual(renamed, [['conversation:updateMetadata', 'c2', { title: 'Rent' }]]);

  await page.performs({ press: 'Enter' }, { press: 'Delete' });
  assert.ok(await page.until(`!${titled('c2')} && ${FOCUSED} === 'c3'`), 'deleted, and on the next one');
  assert.ok(await page.until(`document.title === 'VeskBrell'`), 'the page of a deleted conversation is left');
  assert.deepEqual(page.complaints, []);
  await page.close();
});

test('nothing is deleted without a yes, and a refusal is told', async () => {
  const page = await pages.open({ scene: 'frame-not-deleted' });
  await page.evaluate(`fake.answers['dialog:confirmChoice'] = () => false`);
  await page.performs(open('c1'), { press: 'Delete' }, { wait: 50 });
  assert.equal(await page.evaluate(`fake.asked.some(([channel]) => channel === 'conversation:delete')`), false);
  await page.evaluate(`fake.answers['dialog:confirmChoice'] = () => true`);
  await page.performs({ press: 'Delete' });
  assert.ok(await page.until(`document.querySelector('[role="alert"]')?.textContent.includes('was not deleted')`));
  assert.equal(await page.evaluate(titled('c1')), 'Tidy up the Downloads folder');
  await page.close();
});

test('the next person sees nothing of the one before, in a window that looks as they left it', async () => {
  const page = await pages.open({ scene: 'frame', width: 900 });
  await page.performs(open('c1'), { emit: ['auth:updated', { user: null, productContext: null }] });
  assert.ok(await page.until(`document.querySelector('input[autocomplete="username"]')`));
  assert.equal(await page.evaluate('document.title'), 'VeskBrell');

  await page.evaluate(`fake.answers['conversation:list'] = () => new Promise(() => {})`);
  await page.performs({ emit: ['auth:updated', { user: { id: 'bo', name: 'Bo Lin', email: '', plan: 'free' } }] });
  assert.ok(await page.until(`document.querySelector('.AccountButton')?.textContent.includes('Bo Lin')`));
  assert.equal(await page.evaluate(`document.querySelector('[data-conversation]')`), null);

  await page.performs({ emit: ['auth:updated', { user: { id: 'lena', name: 'Lena', email: '', plan: 'free' } }] });
  assert.ok(await page.until(`localStorage['veskbrell.place.lena'].includes('"c1"')`));
  await page.close();
});

test('the menu hides and shows the sidebar, over the page where that is narrow', async () => {
  const page = await pages.open({ scene: 'frame', width: 900 });
  const toggle: Step = { emit: ['app:menuCommand', { command: 'toggleSidebar' }] };
  const isThere = `document.querySelector('nav')`;
  assert.ok(await page.until(isThere));
  await page.performs(toggle);
  assert.ok(await page.until(`!${isThere}`));
  await page.performs(toggle);
  assert.ok(await page.until(isThere));
  await page.session.send('Emulation.setDeviceMetricsOverride', {
    width: 600,
    height: 700,
    deviceScaleFactor: 1,
    mobile: false,
  });
  assert.ok(await page.until(`!${isThere}`));
  await page.performs(toggle);
  assert.ok(await page.until(`document.querySelector('[role="dialog"] nav')`));
  await page.performs(open('c1'));
  assert.ok(await page.until(`!${isThere}`), 'a choice closes it');
  await page.close();
});

test('a lost network is told, and what is missing comes by itself when it is back', async () => {
  const page = await pages.open({ scene: 'frame' });
  const notice = `document.querySelector('.PageHeader-offline')`;
  await page.performs(open('c1'), { online: false }, { wait: 50 });
  assert.equal(await page.evaluate(notice), null, 'Core still answers');
  await page.performs(
    { online: true },
    { answer: ['conversation:list', { success: false, error: 'fetch failed' }] },
    { online: false },
  );
  assert.ok(await page.until(notice));
  assert.ok(await page.evaluate(titled('c1')), 'the list stays');
  await page.performs({ answer: ['conversation:list', []] }, { online: true });
  assert.ok(await page.until(`!${notice} && !${titled('c1')}`));
  await page.close();
});
