import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { until } from '../../shared/testing/until.ts';
import { madeUpSignIn } from '../testing/madeUp.ts';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const field = (name: string) => `[autocomplete="${name}"]`;
const createAccount = { role: 'button', name: 'Create an account' };
const hasFocus = (page: ScenePage, name: string) =>
  page.waitFor(wanted => document.activeElement?.matches(wanted) === true, field(name));

async function register(page: ScenePage) {
  await page.click(createAccount);
  await page.type('lena@example.com', field('email'));
  await page.type('long enough', field('new-password'));
  await page.press('Enter');
}

test('a mistake is told beside its field, which has the focus, and the right password signs in', async () => {
  const page = await pages.open({ scene: 'sign-in' });
  await page.answer('auth:login', { success: false, code: 'auth_credentials_invalid', status: 401 });
  await page.waitFor(() => document.querySelector('.SignInForm') !== null);
  const place = () => page.evaluate(() => document.querySelector('.SignInForm')!.getBoundingClientRect().toJSON());
  const before = await place();
  await page.click(field('username'));
  await page.press('Enter');
  await page.waitForText('Enter your e-mail or user name');
  await page.type(' lena ');
  await page.press('Enter');
  await page.waitForText('Enter your password');
  await hasFocus(page, 'current-password');
  await page.type('wrong');
  await page.press('Enter');
  await page.waitForText('password is wrong');
  assert.deepEqual(await place(), before);
  await hasFocus(page, 'current-password');
  // A field that had the focus before says nothing of itself.
  assert.match(
    await page.evaluate(() => document.querySelector('[role="alert"]')?.textContent ?? ''),
    /password is wrong/,
  );

  const sso = { code: 'sso_required', status: 401, error: 'Your organisation signs in with its own page.' };
  await page.answer('auth:login', { success: false, ...sso });
  await page.press('Enter');
  await page.waitForText(sso.error);
  assert.deepEqual(await place(), before);

  await page.answer('auth:login', { success: true, user: madeUpSignIn('Lena Hofer').user! });
  await page.type('!');
  await page.press('Enter');
  await page.waitForText('Lena Hofer');
  assert.deepEqual(await page.asked('auth:login'), [
    ['lena', 'wrong'],
    ['lena', 'wrong'],
    ['lena', 'wrong!'],
  ]);
  assert.doesNotMatch(await page.evaluate(() => JSON.stringify({ ...localStorage })), /wrong/);
  await page.close();
});

test('a new account takes the code from the e-mail, and goes back for what Core refuses', async () => {
  const page = await pages.open({ scene: 'register' });
  await page.answer('auth:requestSignupEmailCode', { success: true, resendAfterSeconds: 60 });
  await page.answer('auth:register', { success: false, code: 'signup_email_code_invalid' });
  await register(page);
  await page.waitForText('We sent a 6-digit code to lena@example.com');
  await page.type('123 456');
  await page.waitForText('That code is wrong');
  await page.answer('auth:register', { success: false, code: 'signup_email_taken' });
  await page.type('654321');
  await page.waitForText('already has an account');
  await hasFocus(page, 'email');
  const sent = { email: 'lena@example.com', password: 'long enough', name: '', emailCode: '123456' };
  assert.deepEqual(await page.asked('auth:register'), [[sent], [{ ...sent, emailCode: '654321' }]]);
  await page.close();
});

test('a code may come late: it can be sent again and again, and no new pages take its place away', async () => {
  const page = await pages.open({ scene: 'register' });
  await page.answer('auth:requestSignupEmailCode', { success: true, resendAfterSeconds: 2 });
  await register(page);
  await page.waitForText('Send it again in 2 s');
  // As after a minute in the mailbox.
  await page.evaluate(() => {
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
  });
  await page.click({ role: 'button', name: 'Send it again' });
  await page.waitForText('Send it again in 2 s');
  const reports = async () => (await page.asked('hot:activity')).flat();
  const before = (await reports()).length;
  await until('the main process hears whether new pages may come', async () => (await reports()).length > before);
  assert.equal((await reports()).at(-1), true);
  await page.close();
});

test('a Core that does not say what an account takes says it by refusing', async () => {
  const page = await pages.open({ scene: 'register' });
  await page.answer('auth:betaPolicy', { policy: null });
  await page.answer('auth:register', { success: false, code: 'signup_invite_invalid' });
  await register(page);
  await page.waitForText('This invite code is not valid');
  await page.waitForText('Invite code');
  await page.close();
});

test('the browser can be opened again, and an answer to a cancelled attempt changes nothing', async () => {
  const page = await pages.open({ scene: 'sign-in' });
  const google = { role: 'button', name: 'Google' };
  await page.evaluate(() => {
    fake.answers['auth:startOAuth'] = () => new Promise(resolve => Object.assign(globalThis, { opened: resolve }));
  });
  await page.click(google);
  await page.click({ role: 'button', name: 'Cancel' });
  await page.waitForText('New here?');
  await page.evaluate(() => (globalThis as unknown as { opened(answer: unknown): void }).opened({ success: false }));

  await page.answer('auth:startOAuth', { success: true });
  await page.click(google);
  await page.waitForText('Google’s sign-in page is open');
  await page.emit('auth:updated', { user: null, error: 'server_error' });
  await page.waitForText('server_error');
  await page.click({ role: 'button', name: 'Open again' });
  await page.waitForText('Google’s sign-in page is open');
  assert.equal((await page.asked('auth:startOAuth')).length, 3);
  await page.close();
});
