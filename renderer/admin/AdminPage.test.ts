import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const button = (name: string) => ({ role: 'button', name });
const refusal = { success: false, status: 403, code: 'admin_login_required' };

test('the console is there for administrators only', async () => {
  const page = await pages.open({ scene: 'settings-support' });
  await page.waitForText('Get support');
  assert.doesNotMatch(await page.text(), /Administration/);
  await page.close();
});

test('an administrator signs in a second time, and again when Core asks for it', async () => {
  const page = await pages.open({ scene: 'admin-sign-in' });
  await page.waitForText('Sign in again before');
  await page.answer('admin:authRequest', { success: false, status: 401, code: 'admin_login_invalid' });
  await page.type('secret', '[autocomplete="current-password"]');
  await page.press('Enter');
  await page.waitForText('password is wrong');
  await page.answer('admin:authRequest', { success: true, status: 200, payload: { ok: true } });
  await page.press('Enter');
  await page.waitForText('Bo Lin');
  const login = ['POST', '/login', { email: 'lena@example.com', password: 'secret' }];
  assert.deepEqual((await page.asked('admin:authRequest')).slice(1), [login, login]);

  await page.answer('admin:usersRequest', refusal);
  await page.type('o’neil (test)', '.AdminPage [type="search"]');
  await page.waitForText('Sign in again before');
  const [, path] = (await page.asked('admin:usersRequest')).at(-1)!;
  assert.equal(path, '?q=o%E2%80%99neil%20%28test%29&limit=50');
  await page.close();
});

test('who wants to see further accounts is told when they could not be loaded', async () => {
  const page = await pages.open({ scene: 'admin-user' });
  await page.waitForText('Bo Lin');
  await page.answer('admin:usersRequest', { success: false, status: 503 });
  await page.click('.Users > .Button');
  await page.waitForText('They couldn’t be loaded.');
  await page.close();
});

test('what changes an account is asked about first, and shows at once', async () => {
  const page = await pages.open({ scene: 'admin-user' });
  await page.click('.Users .Row-press');
  await page.answer('dialog:confirmChoice', false);
  await page.click(button('Disable…'));
  await page.waitFor(() => fake.asked.some(([channel]) => channel === 'dialog:confirmChoice'));
  const changes = async () => (await page.asked('admin:usersRequest')).filter(([method]) => method === 'POST');
  assert.deepEqual(await changes(), []);
  await page.answer('dialog:confirmChoice', true);
  const user = { id: 'user_0', email: 'lena@example.com', status: 'disabled' };
  await page.answer('admin:usersRequest', { success: true, status: 200, payload: { user } });
  await page.click(button('Disable…'));
  await page.waitForText('Enable the account');
  assert.deepEqual(await changes(), [['POST', '/user_0/disable', {}]]);
  await page.close();
});

test('credits that somebody uses meanwhile don’t pass for those that were to be given, nor hide them', async () => {
  const page = await pages.open({ scene: 'admin-user' });
  await page.waitForText('Bo Lin');
  await page.evaluate(() => {
    const user = { id: 'user_0', email: 'lena@example.com', status: 'active', credits: 400 };
    const account = { user, given: 0 };
    Object.assign(fake.answers, {
      'admin:usersRequest'(method: string) {
        if (method === 'GET') return { success: true, status: 200, payload: { user } };
        user.credits += account.given - 3;
        return { success: false, status: 0, unclear: true };
      },
    });
    Object.assign(globalThis, { account });
  });
  await page.click('.Users .Row-press');
  await page.type('50', '.UserPage-credits input');
  await page.press('Enter');
  await page.waitForText('Nothing was changed');
  const typed = () => document.querySelector<HTMLInputElement>('.UserPage-credits input')?.value;
  assert.equal(await page.evaluate(typed), '50');

  await page.evaluate(() => {
    const { account } = globalThis as unknown as { account: { user: { credits: number }; given: number } };
    account.user.credits = 100;
    account.given = 50;
  });
  await page.press('Enter');
  await page.waitFor(() => document.querySelector<HTMLInputElement>('.UserPage-credits input')?.value === '');
  await page.close();
});

test('who goes through the users by keyboard goes on in the one that opens, and in the list after it', async () => {
  const page = await pages.open({ scene: 'admin-user' });
  await page.waitForText('Bo Lin');
  const focused = () => page.evaluate(() => document.activeElement?.textContent ?? '');
  await page.evaluate(() => document.querySelector<HTMLElement>('.Users .Row-press')?.focus());
  await page.press('Enter');
  await page.waitFor(() => document.activeElement?.matches('.UserPage-back'));
  await page.press('Enter');
  await page.waitFor(() => document.activeElement?.matches('.AdminPage-area *'));
  assert.doesNotMatch(await focused(), /All users/);
  await page.close();
});

test('the usage is saved as the file that Core made, byte for byte', async () => {
  const page = await pages.open({ scene: 'admin-usage' });
  await page.click('.Tabs-tab:nth-child(2)');
  const csv = '\ufeffemail,credits\r\nlena@example.com,3\r\n';
  await page.evaluate(() => {
    HTMLAnchorElement.prototype.click = function () {
      Object.assign(globalThis, { saved: { name: this.download, address: this.href } });
    };
  });
  await page.answer('admin:usageRequest', { success: true, status: 200, payload: { csv, fileName: 'usage.csv' } });
  await page.click(button('Export as CSV'));
  const saved = await page.waitFor(async () => {
    const { saved } = globalThis as unknown as { saved?: { name: string; address: string } };
    const bytes = saved && new Uint8Array(await (await fetch(saved.address)).arrayBuffer());
    return bytes && { name: saved.name, bytes: [...bytes] };
  });
  assert.deepEqual(saved, { name: 'usage.csv', bytes: [...Buffer.from(csv)] });
  await page.close();
});

test('a reported answer is read, taken on and closed with what was decided', async () => {
  const page = await pages.open({ scene: 'admin-reports' });
  await page.click('.Tabs-tab:nth-child(4)');
  await page.click(button('Read it'));
  await page.waitForText('over the fence?');
  const report = {
    reportId: `crp_${'a'.repeat(32)}`,
    targetKind: 'run',
    targetId: 'run_1',
    reason: 'harmful',
    status: 'reviewing',
    createdAt: '2026-12-30T08:00:00Z',
  };
  await page.answer('admin:moderationRequest', { success: true, status: 200, payload: { report } });
  await page.click(button('I’ll look at it'));
  await page.type('Warned', { role: 'textbox', name: 'What was decided' });
  await page.click(button('Close'));
  await page.waitFor(() => fake.asked.some(([, , path]) => String(path).endsWith('/status')));
  const [, path, body] = (await page.asked('admin:moderationRequest')).at(-1)!;
  assert.deepEqual(
    [path, body],
    [`/reports/${report.reportId}/status`, { status: 'closed', resolutionNote: 'Warned' }],
  );
  await page.close();
});
