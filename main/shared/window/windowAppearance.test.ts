import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  menuPrefersChinese,
  readWindowBackgroundColor,
  recordWindowThemePreference,
  WINDOW_BACKGROUND,
} from './windowAppearance.ts';

test('only a known theme is stored, and the background follows it', () => {
  const store = new Map<string, unknown>();
  const { light, dark } = WINDOW_BACKGROUND;
  const backgrounds = () => [true, false].map(systemDark => readWindowBackgroundColor(store, systemDark));
  assert.deepEqual(backgrounds(), [dark, dark]);
  for (const [theme, expected] of [
    ['system', [dark, light]],
    ['light', [light, light]],
    ['dark', [dark, dark]],
  ] as const) {
    assert.equal(recordWindowThemePreference(store, theme), theme);
    assert.equal(recordWindowThemePreference(store, 'blue'), null);
    assert.deepEqual(backgrounds(), expected);
  }
});

test('menus speak the language of the window, else of the system', () => {
  const cases: [unknown, string[], boolean][] = [
    ['zh', ['en-US'], true],
    ['en', ['zh-CN'], false],
    [undefined, ['ZH-Hant-TW', 'en'], true],
    ['fr', ['en-GB', 'zh-CN'], false],
    [undefined, [], true],
  ];
  for (const [stored, system, chinese] of cases)
    assert.equal(menuPrefersChinese(stored, system), chinese, JSON.stringify(stored));
});
