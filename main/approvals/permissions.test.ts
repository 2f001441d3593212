import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createOsPermissions, getSystemSettingsUrl } from './osPermissions.ts';
import { normalizePermissionAutoRequest } from './permissionAutoRoutes.ts';
import {
  readPermissionOnboarding,
  resetPermissionOnboarding,
  updatePermissionOnboarding,
} from './permissionOnboarding.ts';
import { createPermissionRepair } from './permissionRepair.ts';

const outcome = (path: unknown, init?: unknown) => {
  try {
    return normalizePermissionAutoRequest(path, init);
  } catch (error) {
    return (error as Error).message.replace('permission_auto_', '');
  }
};

test('a page reaches only the routes about deciding by itself, with whole bodies', () => {
  const settings = '/v1/permission-auto/settings';
  const chat = '/v1/chat/conversations/c1';
  const body = { judgeModelId: null, defaultMode: 'auto' };
  const cases: [path: unknown, init: unknown, expected: unknown][] = [
    [settings, undefined, { method: 'GET', path: settings }],
    [settings, { method: 'put', body }, { method: 'PUT', path: settings, body }],
    [settings, { method: 'PUT', body: { ...body, more: 1 } }, 'body_invalid'],
    [settings, { method: 'PUT', body: { ...body, defaultMode: 'Auto' } }, 'body_invalid'],
    [settings, { method: 'DELETE' }, 'method_not_allowed'],
    [settings, { body }, 'body_invalid'],
    [`${settings}?a=1`, undefined, 'query_invalid'],
    [`${settings}#x`, undefined, 'path_not_allowed'],
    ['/v1/chat/conversations/../permission-mode', undefined, 'path_not_allowed'],
    [
      `${chat}/permission-decisions?limit=5&cursor=a%2Fb`,
      {},
      { method: 'GET', path: `${chat}/permission-decisions?limit=5&cursor=a%2Fb` },
    ],
    [`${chat}/permission-decisions?limit=5&limit=6`, {}, 'query_invalid'],
    [
      `${chat}/permission-decisions/d1/undo`,
      { method: 'POST' },
      { method: 'POST', path: `${chat}/permission-decisions/d1/undo`, body: {} },
    ],
    [7, undefined, 'path_not_allowed'],
  ];
  for (const [path, init, expected] of cases) assert.deepEqual(outcome(path, init), expected, String(path));
});

test('each system is asked only for what it has', async () => {
  const opened: string[] = [];
  const on = (platform: NodeJS.Platform, trusted = false) =>
    createOsPermissions({
      platform,
      mediaAccess: () => 'denied',
      askForMicrophone: async () => false,
      isAccessibilityTrusted: () => trusted,
      openExternal: async url => void opened.push(url),
    });
  assert.equal(on('darwin').snapshot().accessibility.state, 'manual-check-required');
  assert.equal((await on('darwin', true).handlePermissionRequest('accessibility')).state, 'granted');
  assert.equal((await on('darwin').handlePermissionRequest('camera')).state, 'not-applicable');
  assert.equal(
    (await on('darwin').handlePermissionRequest('microphone')).error,
    'Microphone access was denied by macOS.',
  );
  assert.equal((await on('linux').handlePermissionRequest('toString')).success, false);
  assert.equal((await on('linux').handleOpenSystemSettings('microphone')).success, false);
  assert.equal(getSystemSettingsUrl('screen', 'win32'), null);
  await on('win32').handleOpenSystemSettings('microphone');
  await on('darwin').handleOpenComputerPermissionSettings('constructor');
  assert.deepEqual(opened, [
    'ms-settings:privacy-microphone',
    'x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility',
  ]);
});

test('the check of the first start is over once, until it is asked for again', () => {
  const held = new Map<string, unknown>([['permissionOnboarding', ['x']]]);
  const store = {
    get: (key: string) => held.get(key),
    set: (key: string, value: unknown) => void held.set(key, value),
  };
  assert.equal(readPermissionOnboarding(store).recorded, false);
  const { completedAt } = updatePermissionOnboarding(store, {
    completed: true,
    readyKeys: ['microphone', 'microphone'],
  });
  const again = updatePermissionOnboarding(store, { completed: true, readyKeys: ['screen'] });
  assert.deepEqual([again.completedAt, again.readyBaseline], [completedAt, ['microphone', 'screen']]);
  const { recorded, completed, readyBaseline, resetAt } = resetPermissionOnboarding(store);
  assert.deepEqual([recorded, completed, readyBaseline, typeof resetAt], [true, false, [], 'string']);
});

test('what the system takes back is told once, to each page, and when it is there again', () => {
  const held = new Map<string, unknown>();
  const store = {
    get: (key: string) => held.get(key),
    set: (key: string, value: unknown) => void held.set(key, value),
  };
  updatePermissionOnboarding(store, { completed: true, readyKeys: ['microphone', 'accessibility'] });
  let access = 'granted';
  const system = createOsPermissions({
    platform: 'darwin',
    mediaAccess: () => access,
    askForMicrophone: async () => false,
    isAccessibilityTrusted: () => true,
    openExternal: async () => {},
  });
  const told: string[] = [];
  const repair = createPermissionRepair({
    snapshot: system.snapshot,
    onboarding: () => readPermissionOnboarding(store),
    tell: ({ permissions }) => void told.push(permissions.join()),
  });
  repair.pageCame();
  access = 'denied';
  repair.look();
  repair.look();
  repair.pageCame();
  access = 'granted';
  repair.look();
  assert.deepEqual(told, ['microphone', 'microphone', '']);
});
