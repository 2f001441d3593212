import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { builtInPages, createPageFiles, safeHotPath } from './pageFiles.ts';

test('only the names of built pages count', () => {
  const good = [
    'index.html',
    'assets/index-B1_x.js',
    'assets/a/b@2x.png',
    'fonts/noto.woff2',
    'favicon.ico',
    'logo-dark.svg',
  ];
  const bad = [
    ...['', 'main.js', 'other.html', 'assets/', 'assets/x.html', 'assets/x.map', 'assets/x.mjs', 'assets/x.gif'],
    ...['assets/../main.js', 'assets/.env.js', 'assets//x.js', '/index.html', 'assets\\x.js', 'assets/%2e.js'],
    ...['assets/x.js\n', 'logo/x.png', `assets/${'x'.repeat(240)}.js`],
  ];
  for (const name of good) assert.equal(safeHotPath(name), true, name);
  for (const name of bad) assert.equal(safeHotPath(name), false, name);
});

test('pages are served under their own address with their type and policy, and nothing else is', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'pages-'));
  t.after(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'assets'));
  for (const name of ['index.html', 'main.js', 'assets/a b.js', 'assets/font.ttf'])
    writeFileSync(join(folder, name), name);
  const answer = createPageFiles({ source: builtInPages(folder), policy: "default-src 'self'" });

  const page = await answer(new Request('app://renderer/index.html#/chat'));
  assert.equal(await page.text(), 'index.html');
  assert.deepEqual(Object.fromEntries(page.headers), {
    'cache-control': 'no-store',
    'content-security-policy': "default-src 'self'",
    'content-type': 'text/html; charset=utf-8',
    'x-content-type-options': 'nosniff',
  });
  const cases: [string, string, number][] = [
    ['GET', 'app://renderer/assets/font.ttf', 200],
    ['HEAD', 'app://renderer/index.html', 200],
    ['POST', 'app://renderer/index.html', 405],
    ['GET', 'app://renderer/', 404],
    ['GET', 'app://renderer/index.html?x=1', 404],
    ['GET', 'app://other/index.html', 404],
    ['GET', 'app://renderer:1/index.html', 404],
    ['GET', 'app://renderer/main.js', 404],
    ['GET', 'app://renderer/assets/missing.js', 404],
    ['GET', 'app://renderer/assets/%2e%2e%2fmain.js', 404],
    ['GET', 'app://renderer/assets/%E0%A4%A.js', 404],
  ];
  for (const [method, url, status] of cases) {
    assert.equal((await answer(new Request(url, { method }))).status, status, `${method} ${url}`);
  }
});
