import assert from 'node:assert/strict';
import { test } from 'node:test';
import { browserShortcutOf } from './browserShortcuts.ts';
import {
  assignGroupColor,
  displayAddress,
  groupDisplayName,
  IN_APP_BROWSER_GROUP_COLORS,
  normalizeTabOrder,
  readInAppBrowserFavicon,
  resolveAddressInput,
  securityOfUrl,
  stableHash,
} from './inAppBrowserContracts.ts';

test('typed text becomes an address or a search', () => {
  const google = 'https://www.google.com/search?q=';
  const cases: [string, string | null][] = [
    ['  ', null],
    ['localhost:3000', 'http://localhost:3000'],
    ['localhost', 'http://localhost'],
    ['10.0.0.1/a', 'http://10.0.0.1/a'],
    ['[::1]:80', 'http://[::1]:80'],
    ['word', `${google}word`],
    ['word:8080', 'http://word:8080'],
    ['mailto:a@b.org', 'mailto:a@b.org'],
    ['javascript:alert(1)', 'javascript:alert(1)'],
    ['site.org/a?b', 'https://site.org/a?b'],
    ['site.org is down', `${google}site.org%20is%20down`],
    ['HTTP://Site.org/a b', 'HTTP://Site.org/a b'],
    ['half \ud83d', `${google}half%20%EF%BF%BD`],
  ];
  for (const [typed, url] of cases) assert.equal(resolveAddressInput(typed)?.url ?? null, url, typed);
  assert.equal(resolveAddressInput('a', 'none')?.url, `${google}a`);
  assert.match(resolveAddressInput('a', 'bing')?.url ?? '', /bing/);
});

test('groups have steady colours and short names, and stand together', () => {
  assert.deepEqual([stableHash('abc'), stableHash('中')], [0x1a47e90b, 0x28619638]);
  assert.deepEqual([assignGroupColor('abc'), assignGroupColor('abc', ['red'])], ['red', 'orange']);
  assert.equal(assignGroupColor('abc', IN_APP_BROWSER_GROUP_COLORS), 'red');
  assert.equal(groupDisplayName('𝒳'.repeat(20), 'Vesk'), '𝒳'.repeat(20));
  assert.equal(groupDisplayName('x'.repeat(21), 'Vesk'), `${'x'.repeat(19)}…`);
  assert.equal(groupDisplayName(' \n', 'Vesk'), 'Vesk');
  const tabs = ['A', null, 'B', 'A', 'B'].map(groupId => ({ groupId }));
  assert.deepEqual(
    normalizeTabOrder(tabs).map(({ groupId }) => groupId),
    ['A', 'A', null, 'B', 'B'],
  );
});

test('addresses are shown short, and never called safe when they are not', () => {
  assert.equal(displayAddress('https://a.org/'), 'a.org');
  assert.equal(displayAddress('https://a.org:8443/b?c#d'), 'a.org:8443/b?c');
  assert.equal(displayAddress('file:///a'), 'file:///a');
  // Neither half a sign, nor one that turns the order of the others, nor a slash becomes something else.
  assert.equal(
    displayAddress('https://a.org/%E5%8C%97%E4%BA%AC%20%2f%E5%8C?q=%E2%80%AE%C3%A9'),
    'a.org/北京%20%2f%E5%8C?q=%E2%80%AEé',
  );
  assert.deepEqual(
    [securityOfUrl('x', true), securityOfUrl('http://a', true), securityOfUrl('ftp://a', false)],
    ['blank', 'lan', 'blank'],
  );
});

test('keys mean the same on each system, by its own modifier', () => {
  const plain = { meta: false, control: false, alt: false, shift: false };
  const cases: [object, string, string | null][] = [
    [{ key: 'w', meta: true, shift: true }, 'darwin', null],
    [{ key: 'w', control: true }, 'darwin', null],
    [{ key: 'W', control: true }, 'linux', 'close_tab'],
    [{ key: 't', meta: true, alt: true }, 'darwin', null],
    [{ key: 't', meta: true, isAutoRepeat: true }, 'darwin', null],
    [{ key: 'r', meta: true, isAutoRepeat: true }, 'darwin', 'reload'],
    [{ key: 't', meta: true, type: 'keyUp' }, 'darwin', null],
    [{ key: 'T', control: true, shift: true }, 'linux', 'reopen_closed'],
    [{ key: 'Tab', control: true }, 'darwin', 'next_tab'],
    [{ key: 'Escape', shift: true }, 'linux', null],
    [{ key: 'Escape' }, 'linux', 'stop'],
    [{ key: '5', control: true }, 'linux', 'select_index'],
  ];
  for (const [keys, platform, action] of cases) {
    const given = { ...plain, ...keys } as Parameters<typeof browserShortcutOf>[0];
    assert.equal(browserShortcutOf(given, platform)?.action ?? null, action, JSON.stringify(keys));
  }
});

test('only pixels of the right number are an icon', () => {
  const rgba = Buffer.alloc(4096).toString('base64');
  assert.deepEqual(readInAppBrowserFavicon({ rgba }), { width: 32, height: 32, rgba });
  for (const bad of [rgba, { rgba: rgba.slice(1) }, { rgba: `${rgba}A` }, { rgba: `<${rgba.slice(1)}` }]) {
    assert.equal(readInAppBrowserFavicon(bad), null, JSON.stringify(bad));
  }
});
