import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeDeviceRegistrySnapshot } from '../../core-contracts/domains/devices/registry.ts';
import { normalizeAccountProfile, normalizeProductTierValue, normalizeUserInfo } from './userRecord.ts';

test('a user gets one form, whatever Core knows of them', () => {
  const owner = { id: '42', email: 'ann@b.test', name: 'ann', username: 'ann', role: 'Owner', tier: 'power' };
  const cases: [object, object][] = [
    [
      { id: 42, email: ' ann@b.test ', role: 'Owner' },
      { ...owner, plan: 'power' },
    ],
    [
      { plan: 'PLUS', role: 'admin', name: ' Ann ', username: ' a1 ', token: 'vst_secret' },
      { plan: 'pro', tier: 'pro', role: 'admin', email: '', name: 'Ann', username: 'a1' },
    ],
    [
      { id: 0, email: '@b', subscription: { planId: 'Starter' } },
      {
        id: '0',
        email: '@b',
        name: '',
        username: '@b',
        tier: 'personal',
        plan: 'personal',
        subscription: { planId: 'Starter' },
      },
    ],
    [{}, { email: '', name: '', username: '', tier: 'free', plan: 'free' }],
    [
      {
        name: 'n'.repeat(1_000_000),
        about: 'x'.repeat(100_000),
        deep: JSON.parse('['.repeat(20_000) + ']'.repeat(20_000)),
      },
      { email: '', name: 'n'.repeat(320), username: 'n'.repeat(320), tier: 'free', plan: 'free' },
    ],
  ];
  for (const [sent, read] of cases) assert.deepEqual(normalizeUserInfo(sent), read);
  for (const none of [null, undefined, 'ann', 7]) assert.equal(normalizeUserInfo(none), none, JSON.stringify(none));
  assert.deepEqual([' Gold ', null, 'pro'].map(normalizeProductTierValue), ['gold', 'free', 'pro']);
});

test('an account profile keeps its lists, and tells what can act for the user', () => {
  const empty = { providers: [], devices: [], gateways: [], execution_targets: [], workspaces: [] };
  assert.deepEqual(
    normalizeAccountProfile({ devices: { a: 1 }, workspaces: [1], secret: 'x' }, () => null),
    { ...empty, ok: false, user: null, workspaces: [1], deviceRegistry: null },
  );
  const { deviceRegistry } = normalizeAccountProfile(
    { ok: true, devices: [{ id: 'd', online: true }] },
    normalizeDeviceRegistrySnapshot,
  );
  assert.deepEqual([deviceRegistry?.total, deviceRegistry?.accountDevices[0]?.isOnline], [1, true]);
});
