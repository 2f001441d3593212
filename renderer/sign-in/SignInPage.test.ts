import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages, type Page } from '../testing/pages.ts';
import type { Step } from '../testing/scenes.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const field = (name: string): Step => ({ click: `[autocomplete="${name}"]` });
const focused = (name: string) => `document.activeElement.autocomplete === '${name}'`;
const says = (words: string) => `document.body.innerText.includes(${JSON.stringify(words)})`;
const answer = (channel: string, given: unknown): Step => ({ answer: [channel, given] });

const askedFor = async (page: Page, channel: string) =>
  (await page.evaluate<unknown[][]>('fake.asked')).filter(([name]) => name === channel).map(([, ...args]) => args);

test('a mistake is told beside its field, which has the focus, and the right password signs in', async () => {
  const page = await pages.open({ scene: 'sign-in' });
  await page.performs(answer('auth:login', { success: false, code: 'auth_credentials_invalid', status: 401 }));
  await page.performs(field('username'), { press: 'Enter' });
  assert.ok(await page.until(`${focused('username')} && ${says('Enter your e-mail')}`));
  await page.performs({ type: ' lena ' }, { press: 'Enter' });
  assert.ok(await page.until(`${focused('current-password')} && ${says('Enter your password')}`));
  await page.performs({ type: 'wrong' }, { press: 'Enter' });
  assert.ok(await page.until(`${focused('current-password')} && ${says('don’t fit together')}`));

  await page.performs(
    answer('auth:login', { success: true, user: { id: 'lena', name: 'Lena', email: '', plan: 'pro' } }),
  );
  await page.performs({ type: '!' }, { press: 'Enter' });
  assert.ok(await page.until(`document.querySelector('.AccountButton')`));
  assert.deepEqual(await askedFor(page, 'auth:login'), [
    ['lena', 'wrong'],
    ['lena', 'wrong!'],
  ]);
  assert.equal(await page.evaluate(`JSON.stringify({ ...localStorage }).includes('wrong')`), false);
  await page.close();
});

test('a new account takes the code from the e-mail, and goes back for what Core refuses', async () => {
  const page = await pages.open({ scene: 'register' });
  await page.performs(
    answer('auth:requestSignupEmailCode', { success: true, resendAfterSeconds: 60 }),
    answer('auth:register', { success: false, code: 'signup_email_code_invalid' }),
    { click: '.SignInPage-other > .Button' },
    field('email'),
    { type: 'lena@example.com' },
    field('new-password'),
    { type: 'long enough' },
    { press: 'Enter' },
  );
  assert.ok(await page.until(says('We sent a 6-digit code to lena@example.com')));
  await page.performs({ type: '123 456' });
  assert.ok(await page.until(says('That code doesn’t fit')));
  await page.performs(answer('auth:register', { success: false, code: 'signup_email_taken' }), { press: 'Enter' });
  assert.ok(await page.until(`${focused('email')} && ${says('already has an account')}`));
  assert.deepEqual((await askedFor(page, 'auth:register'))[0], [
    { email: 'lena@example.com', password: 'long enough', name: '', inviteCode: '', emailCode: '123456' },
  ]);
  await page.close();
});

test('a Core that does not say what an account takes says it by refusing', async () => {
  const page = await pages.open({ scene: 'register' });
  await page.performs(
    answer('auth:betaPolicy', { policy: null }),
    answer('auth:register', { success: false, code: 'signup_invite_invalid' }),
    { click: '.SignInPage-other > .Button' },
    field('email'),
    { type: 'lena@example.com' },
    field('new-password'),
    { type: 'long enough' },
    { press: 'Enter' },
  );
  assert.ok(await page.until(`${says('Invite code')} && ${says('This invite code is not valid')}`));
  await page.close();
});

test('the browser can be opened again, and an answer to a cancelled attempt changes nothing', async () => {
  const page = await pages.open({ scene: 'sign-in-browser' });
  await page.evaluate(`fake.answers['auth:startOAuth'] = () => new Promise(resolve => (globalThis.opened = resolve))`);
  const google: Step = { click: '.Providers .Button' };
  await page.performs(google, { click: '.BrowserSignIn-actions > .Button' });
  await page.evaluate(`opened({ success: false, error: 'Too late' })`);
  assert.ok(await page.until(`document.querySelector('[autocomplete="username"]') && !${says('Too late')}`));

  await page.performs(google, answer('auth:startOAuth', { success: true }));
  await page.evaluate('opened({ success: true })');
  assert.ok(await page.until(says('Continue in your browser')));
  await page.performs({ emit: ['auth:updated', { user: null, error: 'server_error' }] });
  assert.ok(await page.until(`${says('did not work out')} && ${says('server_error')}`));
  await page.performs({ click: '.BrowserSignIn-actions > .Button:last-child' });
  assert.ok(await page.until(`${says('goes on by itself')} && !${says('server_error')}`));
  assert.equal((await askedFor(page, 'auth:startOAuth')).length, 3);
  await page.close();
});
