import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog, silentLog } from '../../shared/log.ts';
import { settle, TestClock } from '../../shared/testClock.ts';
import { createIdentityLifetime } from '../account/session/identityLifetime.ts';
import { createAccountSession } from '../account/session/session.ts';
import { privateFiles } from '../shared/files/privateFiles.ts';
import type { NativeConfirmOutcome } from '../shared/native/personAsked.ts';
import { openKeyValueStore } from '../shared/stores/keyValueStore.ts';
import { createSecrets, DEVICE_PRIVATE_KEY_SECRET } from '../shared/stores/secrets.ts';
import { createTestEncryption } from '../shared/stores/testing/testEncryption.ts';
import { type ClearDataOptions, createClearData } from './clearData.ts';

/** A computer with its own key, settings and a chat, and Anna signed in unless `signedIn` says otherwise. */
function computer(options: Partial<ClearDataOptions> & { answer?: NativeConfirmOutcome; signedIn?: boolean } = {}) {
  const { answer = 'confirmed', signedIn = true, ...more } = options;
  const done: string[] = [];
  const disk = { isFull: false };
  const files = {
    ...privateFiles,
    readText: () => ({ state: 'missing' }) as const,
    writeText() {
      if (disk.isFull) throw new Error('disk full');
    },
    remove() {},
  };
  const open = (path: string) => openKeyValueStore({ path, defaults: { theme: 'system' }, log: silentLog, files });
  const store = open('settings.json');
  const chats = open('chat.json');
  // Without encryption the secrets are in memory only, where no clearing of a file finds them.
  const { storage, encryption } = createTestEncryption();
  storage.available = false;
  const secrets = createSecrets({ store, encryption, memoryOnly: false, log: silentLog });
  const session = createAccountSession({ secrets, store, lifetime: createIdentityLifetime(), onForgotten() {} });
  const signIn = (token: string) => session.begin(session.decide(), { token, user: { id: token } as never });
  if (signedIn) signIn('anna');
  secrets.setStoredSecret(DEVICE_PRIVATE_KEY_SECRET, 'own key');
  store.set('theme', 'dark');
  chats.set('sessions', [1]);

  const clock = new TestClock();
  const log = recordingLog();
  const clearData = createClearData({
    async confirmDestructive(action) {
      done.push(`ask ${action}`);
      return answer;
    },
    session,
    async cancelRuns(source) {
      done.push(`stop runs: ${source}`);
      return { success: true, cancelled: 1, results: [] };
    },
    async endAtCore() {
      done.push(`Core ends ${session.token() || 'nothing'}`);
    },
    clearLocalAuthSession() {
      done.push(`end session of ${session.token() || 'nobody'}`);
      session.forget();
    },
    clearSettings: secrets.clearSettings,
    clearChats: () => chats.clear(),
    settingsCleared: () => void done.push(`theme ${store.get('theme')}`),
    async openDownloadPage() {
      done.push('download page');
    },
    quit: () => void done.push('quit'),
    log,
    clock,
    ...more,
  });
  const kept = () => ({
    token: secrets.getStoredSecret('userToken'),
    key: secrets.getStoredSecret(DEVICE_PRIVATE_KEY_SECRET),
    theme: store.get('theme'),
    chats: chats.has('sessions'),
  });
  return { ...clearData, done, kept, clock, log, disk, session, signIn };
}

const CLEARED = { token: '', key: 'own key', theme: 'system', chats: false };
const UNTOUCHED = { token: 'anna', key: 'own key', theme: 'dark', chats: true };

test('clearing removes all of the person and leaves the key of the computer', async () => {
  const of = computer();
  of.onAllDataClearing(async () => void of.done.push('browser data'));
  of.onAllDataClearing(() => Promise.reject(new Error('busy')));
  assert.deepEqual(await of.handleConfirmedClearAllData(), { success: true });
  assert.deepEqual(of.kept(), CLEARED);
  assert.deepEqual(of.done, [
    ...['ask clear_all_data', 'stop runs: clear_all_data', 'browser data', 'Core ends anna', 'end session of anna'],
    'theme system',
  ]);
  assert.deepEqual(of.log.lines, ['warn: A host could not clear its data: busy', 'info: All data cleared']);

  const guest = computer({ signedIn: false });
  assert.deepEqual(await guest.handleConfirmedClearAllData(), { success: true });
  assert.deepEqual(guest.kept(), CLEARED);
  assert.ok(!guest.done.some(one => one.startsWith('stop runs')));
});

const untouched: [string, Parameters<typeof computer>[0], object][] = [
  ['the person cancels', { answer: 'cancelled' }, { code: 'clear_all_data_cancelled', cancelled: true }],
  ['a program is at the controls', { answer: 'automation_context' }, { code: 'clear_all_data_automation_context' }],
  ['nobody could be asked', { answer: 'unavailable' }, { code: 'clear_all_data_unavailable' }],
  ['an answer goes on', { cancelRuns: async () => ({ success: false, cancelled: 0, results: [] }) }, {}],
];
for (const [name, options, answer] of untouched) {
  test(`nothing is cleared, and nobody quits, when ${name}`, async () => {
    for (const action of ['handleConfirmedClearAllData', 'handleUninstall'] as const) {
      const of = computer(options);
      assert.deepEqual(await of[action](), { success: false, ...answer }, action);
      await of.clock.advance(500);
      assert.deepEqual(of.kept(), UNTOUCHED);
      assert.ok(!of.done.includes('quit') && !of.done.includes('download page'));
    }
  });
}

test('a sign-in that the person began before the clearing does not come after it', async () => {
  const of = computer();
  const begun = of.session.decide();
  assert.deepEqual(await of.handleClearAllData(), { success: true });
  assert.equal(of.session.begin(begun, { token: 'late', user: null }), false);
  assert.deepEqual(of.kept(), CLEARED);
});

test('whoever signs in while the box is open, or the clearing waits for Core, keeps all that is theirs', async () => {
  const waits: Record<string, (signIn: () => void) => Partial<ClearDataOptions>> = {
    box: signIn => ({
      async confirmDestructive() {
        signIn();
        return 'confirmed';
      },
    }),
    Core: signIn => ({
      async cancelRuns() {
        signIn();
        return { success: true, cancelled: 0, results: [] };
      },
    }),
  };
  for (const [name, wait] of Object.entries(waits)) {
    const of = computer(wait(() => of.signIn('ben')));
    of.onAllDataClearing(() => of.done.push('keys cleared'));
    assert.deepEqual(await of.handleConfirmedClearAllData(), { success: false }, name);
    assert.deepEqual(of.kept(), { ...UNTOUCHED, token: 'ben' }, name);
    assert.deepEqual(
      of.done.filter(one => !one.startsWith('ask')),
      [],
      name,
    );
  }
});

test('whoever signs in while Core ends the session before keeps what is theirs', async () => {
  const of = computer({ endAtCore: async () => void of.signIn('ben') });
  assert.deepEqual(await of.handleConfirmedClearAllData(), { success: false });
  assert.deepEqual(of.kept(), { ...UNTOUCHED, token: 'ben' });
});

test('what a file still holds is not reported as cleared', async () => {
  const of = computer();
  of.disk.isFull = true;
  assert.deepEqual(await of.handleConfirmedClearAllData(), { success: false });
  assert.deepEqual(of.log.lines, ['error: Clear data failed: settings.json cannot be cleared.']);
  assert.ok(of.done.includes('end session of anna'));
});

test('uninstalling clears, opens the page and quits a moment later', async () => {
  const of = computer();
  assert.deepEqual(await of.handleUninstall(), { success: true });
  assert.deepEqual(of.kept(), CLEARED);
  assert.equal(of.done.at(-1), 'download page');
  await of.clock.advance(500);
  await settle();
  assert.equal(of.done.at(-1), 'quit');
});
