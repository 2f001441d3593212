import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registerRequests } from '../shared/window/requestRegistrar.ts';
import { accountSignInHandlers } from './signInHandlers.ts';
import { accountOnCore } from './testing/accountOnCore.ts';

test('what the sign-in screen sends is looked at before anything leaves', async t => {
  const { account, core } = await accountOnCore(t);
  const handlers = new Map<string, (event: null, ...args: unknown[]) => unknown>();
  const handle = (channel: string, handler: (event: null, ...args: unknown[]) => unknown) =>
    void handlers.set(channel, handler);
  registerRequests({ handle }, accountSignInHandlers(account));
  const ask = (channel: string, ...args: unknown[]) => handlers.get(channel)?.(null, ...args);
  const refusals: [string, ...unknown[]][] = [
    ['auth:login', { email: 'a' }, 'p'],
    ['auth:login', 'a', ''],
    ['auth:register', { email: 'a@b.test', password: 'p', role: 'admin' }],
    ['auth:startOAuth', 'google', 'short'],
  ];
  for (const [channel, ...args] of refusals) {
    assert.deepEqual(
      await ask(channel, ...args),
      {
        success: false,
        code: 'credential_input_invalid',
        error: 'Invalid input.',
      },
      channel,
    );
  }
  assert.deepEqual(core.requests(), []);
  const { user } = core.people;
  assert.deepEqual(await ask('auth:loginOptions'), { thirdPartySignIn: 'available' });
  assert.deepEqual(await ask('auth:startOAuth', 'google', null), { success: true });
  const answer = await ask('auth:login', user.email, user.password);
  assert.equal((answer as { success: boolean }).success, true);
});
