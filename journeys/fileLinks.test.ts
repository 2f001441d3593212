import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { until } from '../shared/testing/until.ts';
import { openFerrySite } from '../stand-ins/sites/ferry.ts';
import { FERRY_FILES } from '../stand-ins/sites/ferryFiles.ts';
import { FERRY_HOST } from '../stand-ins/sites/names.ts';
import { setUpDesk } from './testing/desk.ts';
import { closeView, openBrowser, say, signIn, wholeAnswer } from './testing/person.ts';

const SAYS = 'This link leads to a file, not a page.';
const at = `http://${FERRY_HOST}`;

test('a link to a PDF, a spreadsheet or an archive says what it is, and leads to where it can be had', async () => {
  const ferry = await openFerrySite();
  after(() => ferry.close());
  await using desk = await setUpDesk();
  await using application = await desk.start({ sites: { [FERRY_HOST]: ferry.port } });
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await say(page, '/files');
  await wholeAnswer(page);

  let before = 0;
  const opensOutside = async (path: string, name = 'Open in your browser') => {
    await page.waitForText(SAYS);
    await page.click({ role: 'button', name });
    const { args, number } = await electron.nextCall('shell.openExternal', before);
    assert.equal(args[0], at + path);
    before = number;
  };
  for (const [name, path] of [
    ['timetable', '/timetable/print'],
    ['list of prices', '/prices.xlsx'],
    ['all of it at once', '/all.zip'],
  ] as const) {
    await page.click({ role: 'link', name });
    await opensOutside(path);
    await closeView(page);
  }
  // A page that leads to one stays.
  await page.click({ role: 'link', name: 'harbours' });
  const harbours = await application.pageAt('/harbours');
  await harbours.click('a[href="/timetable/print"]');
  await opensOutside('/timetable/print', 'Open the file in your browser');
  await page.click({ role: 'button', name: 'Dismiss' });
  await page.waitFor(said => !document.body.textContent?.includes(said), SAYS);
  await harbours.waitForText('Old Harbour');

  await closeView(page);

  await openBrowser(application);
  for (const [path, name] of [
    ['/timetable/print', 'print.pdf'],
    ['/prices.xlsx', 'prices.xlsx'],
    ['/all.zip', 'all.zip'],
  ] as const) {
    await page.type(at + path, { role: 'textbox', name: 'Address or search' });
    await page.press('Enter');
    await page.waitForText(`This address leads to a file, not a page: ${name}`);
    const broken = await page.evaluate(() => document.querySelector('.BrowserNotice[data-kind=bad]')?.textContent);
    assert.equal(broken, undefined);
  }
  // Whoever wants it there has it.
  const saved = join(desk.folder, 'all.zip');
  await electron.answerSaveDialog(saved);
  await page.click({ role: 'button', name: 'Download' });
  await until('The archive is saved', () => existsSync(saved) && readFileSync(saved).length > 0);
  assert.deepEqual(readFileSync(saved), FERRY_FILES['/all.zip']!.bytes);
});
