import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registerScheme, toApplicationAddress, toBrowserAddress, toBrowserPolicy } from '../session/schemes.ts';
import { matchesPattern } from '../session/webRequest.ts';

registerScheme('app');
registerScheme('ui-libs');

test('private addresses have a place in the browser, and only they', () => {
  const pairs = [
    ['app://renderer/index.html?a=b#c', 'https://renderer.app.test/index.html?a=b#c'],
    ['app://renderer', 'https://renderer.app.test'],
    ['file:///a', 'https://disk.file.test/a'],
    ['ui-libs://core/react@19/x.js', 'https://core.ui-libs.test/react@19/x.js'],
  ] as const;
  for (const [own, browsers] of pairs) {
    assert.equal(toBrowserAddress(own), browsers);
    assert.equal(toApplicationAddress(browsers), own);
  }
  for (const other of ['https://example.test/', 'https://a.other.test/x', 'data:text/html,app://x', '']) {
    assert.equal(toBrowserAddress(other), other);
    assert.equal(toApplicationAddress(other), other);
  }
});

test('a policy allows each private source under both names', () => {
  const policy =
    "default-src 'self'; script-src 'self' ui-libs:; frame-src blob: app://x ui-libs://core/a; img-src data:";
  assert.equal(
    toBrowserPolicy(policy),
    "default-src 'self'; script-src 'self' ui-libs: https://*.ui-libs.test; " +
      'frame-src blob: app://x https://x.app.test ui-libs://core/a https://core.ui-libs.test/a; img-src data:',
  );
});

test('filters of requests match as the platform has them', () => {
  const cases: [pattern: string, url: string, matches: boolean][] = [
    ['<all_urls>', 'app://renderer/x', true],
    ['*://*/*', 'https://a.test/x?y', true],
    ['*://*/*', 'file:///x', false],
    ['https://*.a.test/*', 'https://a.test/', true],
    ['https://*.a.test/*', 'https://b.a.test/x', true],
    ['https://*.a.test/*', 'https://ba.test/x', false],
    ['app://renderer/*.js', 'app://renderer/assets/a.js', true],
    ['app://renderer/*.js', 'app://renderer/assets/a.css', false],
    ['http://127.0.0.1/*', 'http://127.0.0.1:4000/x', true],
    ['http://127.0.0.1:4000/*', 'http://127.0.0.1:4001/x', false],
  ];
  for (const [pattern, url, expected] of cases)
    assert.equal(matchesPattern(pattern, url), expected, `${pattern} ${url}`);
});
