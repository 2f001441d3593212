import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../shared/log.ts';
import { DEFAULT_SETTINGS } from '../../window-contract/requests/settings.ts';
import { privateFiles } from '../shared/files/privateFiles.ts';
import { openKeyValueStore } from '../shared/stores/keyValueStore.ts';
import type { DesktopSettings } from '../shared/stores/settingsStore.ts';
import { createPreferences } from './preferences.ts';

/** A system whose login item may refuse, and everything that the preferences change on it. */
function desktop({ loginItem = false, refusesLoginItem = false } = {}) {
  const files = { ...privateFiles, readText: () => ({ state: 'missing' }) as const, writeText() {} };
  const store = openKeyValueStore({ path: 'settings.json', defaults: DEFAULT_SETTINGS, log: silentLog, files });
  const done: string[] = [];
  const sent: DesktopSettings[] = [];
  const note =
    (what: string) =>
    (value?: unknown): void =>
      void done.push(value === undefined ? what : `${what} ${value}`);
  const preferences = createPreferences<string>({
    store,
    tray: {
      getAutoLaunch: () => loginItem,
      setAutoLaunch: on => (loginItem = on && !refusesLoginItem),
      setIconEnabled: note('icon'),
      setTerminalSshAgent: note('ssh'),
      refreshMenu: note('tray menu'),
    },
    rebuildApplicationMenu: note('application menu'),
    appearance: {
      recordThemePreference: theme => (theme === 'dark' ? theme : null),
      setThemeSource() {
        throw new Error('no display');
      },
      refreshWindowBackground: note('background of'),
    },
    sendToRenderer: (_, settings) => void sent.push(settings),
    log: silentLog,
  });
  return { store, done, sent, ...preferences };
}

test('the page writes its six preferences in their own form, and no other key', () => {
  const { store, sent, handleSaveSettings } = desktop();
  const settings = handleSaveSettings({
    theme: 'blue',
    language: 'fr',
    minimizeToTray: true,
    notificationsEnabled: 'no',
    userToken: 'stolen',
    terminalForwardSshAgent: true,
    gatewayUrl: 'https://old.test',
  });
  assert.deepEqual(settings, { ...DEFAULT_SETTINGS, minimizeToTray: true });
  assert.deepEqual(sent, [settings]);
  for (const key of [
    'theme',
    'language',
    'notificationsEnabled',
    'userToken',
    'terminalForwardSshAgent',
    'gatewayUrl',
  ]) {
    assert.equal(store.has(key), false, key);
  }
  for (const input of [null, [{ theme: 'dark' }], 'dark'])
    assert.deepEqual(handleSaveSettings(input), settings, JSON.stringify(input));
});

test('the login item is what the system says it is', () => {
  const refusing = desktop({ refusesLoginItem: true });
  assert.equal(refusing.handleSaveSettings({ autoLaunch: true }).autoLaunch, false);
  assert.equal(refusing.store.get('autoLaunch'), false);
  const changedElsewhere = desktop({ loginItem: true });
  assert.equal(changedElsewhere.getSettings().autoLaunch, true);
  assert.equal(changedElsewhere.store.get('autoLaunch'), true);
});

test('icon and menus follow a saved preference', () => {
  const { done, handleSaveSettings } = desktop();
  handleSaveSettings({ showMenuBarIcon: true, language: 'zh' });
  assert.deepEqual(done, ['icon true', 'application menu', 'tray menu']);
});

test('a damaged value reads as its default', () => {
  const { store, getSettings } = desktop();
  store.set('theme', { dark: true });
  store.set('showMenuBarIcon', 1);
  assert.deepEqual(getSettings(), DEFAULT_SETTINGS);
});

test('a theme counts although the system would not show it at once; an unknown one changes nothing', () => {
  const { done, handleSetThemePreference } = desktop();
  assert.equal(handleSetThemePreference('w1', 'dark'), true);
  assert.equal(handleSetThemePreference('w1', 'blue'), false);
  assert.deepEqual(done, ['background of w1']);
});

test('native menus speak as the window does', () => {
  const { store, done, handleSetUiLocale } = desktop();
  assert.deepEqual([handleSetUiLocale('fr'), handleSetUiLocale('zh')], [false, true]);
  assert.equal(store.get('language'), 'zh');
  assert.deepEqual(done, ['application menu', 'tray menu']);
});

test("the tray's own switches are stored and told to the window", () => {
  const { store, done, sent, trayChanges } = desktop();
  trayChanges.iconEnabled(true);
  trayChanges.terminalSshAgent(true);
  assert.equal(sent.length, 1);
  assert.equal(sent[0]?.showMenuBarIcon, true);
  assert.equal(store.get('terminalForwardSshAgent'), true);
  assert.deepEqual(done, ['application menu']);
});

test('cleared settings leave nothing switched on', () => {
  const { store, done, sent, handleSaveSettings, settingsCleared } = desktop();
  handleSaveSettings({ autoLaunch: true, showMenuBarIcon: true, theme: 'dark' });
  done.length = 0;
  store.clear();
  settingsCleared();
  assert.deepEqual(sent.at(-1), DEFAULT_SETTINGS);
  assert.deepEqual(done, ['icon false', 'ssh false', 'application menu', 'tray menu']);
});
