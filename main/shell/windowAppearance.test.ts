import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  menuPrefersChinese,
  readWindowBackgroundColor,
  recordWindowThemePreference,
  WINDOW_BACKGROUND,
} from './windowAppearance.ts';

test('the window is dark until somebody chose otherwise', () => {
  const store = new Map<string, unknown>();
  const { dark, light } = WINDOW_BACKGROUND;
  assert.equal(readWindowBackgroundColor(store, false), dark);
  assert.equal(recordWindowThemePreference(store, 'blue'), null);
  assert.equal(store.size, 0);
  for (const [theme, systemDark, color] of [
    ['light', true, light],
    ['dark', false, dark],
    ['system', true, dark],
    ['system', false, light],
  ] as const) {
    assert.equal(recordWindowThemePreference(store, theme), theme);
    assert.equal(readWindowBackgroundColor(store, systemDark), color);
  }
});

test('menus speak the language of the window, else of the system', () => {
  assert.equal(menuPrefersChinese('zh', ['en-GB']), true);
  assert.equal(menuPrefersChinese('en', ['zh-CN']), false);
  assert.equal(menuPrefersChinese(undefined, ['zh-Hant-TW', 'en']), true);
  assert.equal(menuPrefersChinese(undefined, ['en-US', 'zh-CN']), false);
  assert.equal(menuPrefersChinese(undefined, []), true);
});
