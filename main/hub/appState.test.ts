import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_SETTINGS } from '../../window-contract/requests/settings.ts';
import { createAppState } from './appState.ts';

function state(userToken: string, userInfo?: unknown, sessions: unknown = []) {
  const store = (held: Record<string, unknown>) => ({ get: (key: string) => held[key], trouble: () => null });
  const identity = { deviceId: 'd1', publicKeyPem: 'PUBLIC', privateKeyPem: 'PRIVATE' };
  return createAppState({
    identity: () => identity,
    settings: store({ userInfo }),
    chat: store({ sessions }),
    userToken: () => userToken,
    getSettings: () => DEFAULT_SETTINGS,
    actionCount: 12,
  }).handlers['app:getState']();
}

test('the state holds who this computer is, never its private key, and what no longer exists as "never"', () => {
  const { identity, pairing, connectionState, settings, nodeSummary } = state('');
  assert.deepEqual(identity, { deviceId: 'd1', publicKeyPem: 'PUBLIC', privateKeyPem: '' });
  assert.deepEqual([pairing, connectionState, settings], [{ isPaired: false }, 'disconnected', DEFAULT_SETTINGS]);
  assert.equal(nodeSummary.label, 'Computer Helper Installed (12 actions)');
});

test('the summaries follow the sign-in and the saved chats', () => {
  const saved = (count: number) => Array.from({ length: count }, () => ({}));
  const cases: [ReturnType<typeof state>, string[]][] = [
    [
      state('', null, 'damaged'),
      [
        'setup-required',
        'device-only',
        'memory-unavailable',
        'limited-context',
        'guest',
        'unavailable',
        'pair-gateway',
      ],
    ],
    [
      state('', null, saved(1)),
      [
        'standalone-ready',
        'device-only',
        'local-session-memory',
        'local-context',
        'guest',
        'local-only',
        'resume-local-work',
      ],
    ],
    [
      state('tok', null, saved(1)),
      [
        'standalone-ready',
        'authenticated',
        'cloud-memory-standby',
        'local-context',
        'authenticated',
        'cloud-standby',
        'run-node-work',
      ],
    ],
  ];
  for (const [{ operatingProfile: profile, accountSummary, memorySummary, nextActionSummary }, expected] of cases) {
    assert.deepEqual(
      [
        profile.operating,
        profile.account,
        profile.memory,
        profile.continuity,
        accountSummary.mode,
        memorySummary.mode,
        nextActionSummary.action,
      ],
      expected,
    );
  }
  assert.equal(state('', null, saved(1)).memorySummary.detail, '1 saved chat is available on this computer.');
  assert.equal(state('', null, saved(3)).memorySummary.detail, '3 saved chats are available on this computer.');
});

test('the account is called by its name, else by its user name', () => {
  const label = (user: unknown) => state('tok', user).accountSummary.label;
  assert.equal(label({ name: 'Ann', username: 'ann1' }), 'Signed in as Ann');
  assert.equal(label({ name: '', username: 'ann1' }), 'Signed in as ann1');
  assert.equal(label({ id: 'u1' }), 'Authenticated');
  assert.equal(label(undefined), 'Authenticated');
});
