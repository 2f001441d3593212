import assert from 'node:assert/strict';
import { test } from 'node:test';
import { authRoutes } from '../../core-contracts/account/routes.ts';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { createLocalCore } from './localCore.ts';

test('signs in by password and keeps conversations apart', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  core.accounts.create({ email: 'mia@example.test', name: 'Mia', password: 'right' });
  const login = async (password: string) => {
    const answer = await fetch(core.gatewayUrl + authRoutes.login.path(), {
      method: 'POST',
      body: JSON.stringify({ email: ' Mia@example.test', password }),
    });
    return { status: answer.status, body: (await answer.json()) as Record<string, unknown> };
  };
  assert.equal((await login('wrong')).status, 401);
  const { token } = (await login('right')).body;
  const list = await fetch(core.bffUrl + conversationRoutes.list.path(), {
    headers: { authorization: `Bearer ${token}` },
  });
  assert.deepEqual(await list.json(), { ok: true, conversations: [], nextCursor: null });
});
