import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  isUiLibsBridgePath,
  UI_LIBS_MANIFEST_PATH,
  uiLibsPathOfSchemeUrl,
  uiTilePathKind,
} from '../../core-contracts/ui-components/libraries.ts';
import { createUiTilesFetch, UI_TILE_SOURCE_MAX_BYTES } from './basemapTiles.ts';
import { createUiLibsDiskCache } from './libraryCache.ts';
import { createUiLibsBridge } from './libraryFetch.ts';
import { createUiLibsProtocolHandler } from './libraryScheme.ts';

type Page = { status?: number; type?: string; body?: string | Buffer; headers?: Record<string, string> };

/** A Core that serves these pages, and what it was asked. */
async function core(t: TestContext, pages: Record<string, Page>) {
  const asked: string[] = [];
  const answer = (
    response: ServerResponse,
    { status = 200, type = 'application/javascript', body = '', headers }: Page,
  ) => response.writeHead(status, { 'content-type': type, ...headers }).end(body);
  const server = createServer(({ url = '', headers }, response) => {
    asked.push(`${url} ${headers.authorization ?? ''}`.trim());
    answer(response, pages[url] ?? { status: 404 });
  });
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  t.after(() => server.close());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, asked, pages, server };
}

const VEGA = '/v2/ui-libs/vega@6.4.0/vega.min.js';
const D3 = '/v2/ui-libs/d3@7.9.0/dist/d3.js';
const sha = (text: string) => `sha256-${createHash('sha256').update(text).digest('base64')}`;
const manifestOf = (files: Record<string, string>): Page => ({
  type: 'application/json; charset=utf-8',
  body: JSON.stringify({
    libs: [
      { files: 5 },
      { files: Object.entries(files).map(([path, text]) => ({ path, integrity: `other ${sha(text)}` })) },
    ],
  }),
});

test('only files of the libraries are fetched', async t => {
  for (const [path, isFine] of [
    [UI_LIBS_MANIFEST_PATH, true],
    [VEGA, true],
    [D3, true],
    ['/v2/ui-libs/d3@7.9.0/.hidden/...', true],
    ['/v2/ui-libs/d3@7.9.0/../x.js', false],
    ['/v2/ui-libs/d3@7.9.0/a/./x.js', false],
    ['/v2/ui-libs/d3@7.9.0/a//x.js', false],
    ['/v2/ui-libs/d3@7.9/x.js', false],
    ['/v2/ui-libs/left-pad@1.0.0/x.js', false],
    ['/v2/ui-libs/chartXjs@1.0.0/x.js', false],
    [`${VEGA}?v=1`, false],
    [`/v2/ui-libs/d3@7.9.0/${'x'.repeat(201)}`, false],
  ] as const) {
    assert.equal(isUiLibsBridgePath(path), isFine, path);
  }
  const { url, asked } = await core(t, {
    [VEGA]: { body: '\uFEFFlet a' },
    [D3]: { type: 'text/html' },
    '/v2/ui-libs/d3@7.9.0/big.js': {
      body: 'x'.repeat(8 * 1024 * 1024 + 1),
      headers: { 'transfer-encoding': 'chunked' },
    },
    '/v2/ui-libs/d3@7.9.0/moved.js': { status: 302, headers: { location: VEGA } },
  });
  const fetchFile = createUiLibsBridge({ coreBaseUrl: url });
  assert.deepEqual(await fetchFile(VEGA), { ok: true, status: 200, body: '\uFEFFlet a' });
  const statusOf = async (path: string) => (await fetchFile(path)).status;
  assert.equal(await statusOf('/v2/ui-libs/../secret'), 400);
  assert.equal(asked.length, 1);
  assert.equal(await statusOf(D3), 415);
  assert.equal(await statusOf('/v2/ui-libs/d3@7.9.0/big.js'), 413);
  assert.equal(await statusOf('/v2/ui-libs/d3@7.9.0/moved.js'), 502);
  assert.equal(await statusOf('/v2/ui-libs/d3@7.9.0/none.js'), 404);
});

test('libraries work on without a connection, and only undamaged ones', async t => {
  const dir = mkdtempSync(join(tmpdir(), 'ui-libs-'));
  t.after(() => rmSync(dir, { recursive: true, force: true }));
  const { url, asked, pages, server } = await core(t, {
    [UI_LIBS_MANIFEST_PATH]: manifestOf({ [VEGA]: '\uFEFFvega', [D3]: 'right' }),
    [VEGA]: { body: '\uFEFFvega' },
    [D3]: { body: 'wrong' },
  });
  let manifests = 0;
  const open = (maxBytes?: number) =>
    createUiLibsDiskCache({
      dir,
      fetchFile: createUiLibsBridge({ coreBaseUrl: url }),
      onManifest: () => manifests++,
      ...(maxBytes && { maxBytes }),
    });
  const fetchFile = open();
  assert.equal((await fetchFile(VEGA)).body, '\uFEFFvega');
  assert.equal((await fetchFile(VEGA)).body, '\uFEFFvega');
  assert.equal((await fetchFile(D3)).body, 'wrong', 'who uses it refuses it');
  assert.deepEqual(asked, [UI_LIBS_MANIFEST_PATH, VEGA, D3]);
  const [name = '', ...others] = readdirSync(join(dir, 'files'));
  assert.equal(others.length, 0);
  assert.equal(statSync(join(dir, 'files', name)).mode & 0o777, 0o600);

  writeFileSync(join(dir, 'files', name), 'damaged');
  assert.equal((await fetchFile(VEGA)).body, '\uFEFFvega');
  assert.equal(readFileSync(join(dir, 'files', name), 'utf8'), '\uFEFFvega');

  // The oldest file goes when there is no room for both.
  utimesSync(join(dir, 'files', name), 1, 1);
  pages[UI_LIBS_MANIFEST_PATH] = manifestOf({ [VEGA]: '\uFEFFvega', [D3]: 'new' });
  pages[D3] = { body: 'new' };
  const small = open(8);
  await small(D3);
  assert.equal(readdirSync(join(dir, 'files')).length, 1);
  await fetchFile(UI_LIBS_MANIFEST_PATH);
  assert.equal(manifests, 1, 'a running window hears of the new manifest');

  await new Promise(done => server.close(done));
  server.closeAllConnections();
  const offline = open();
  assert.equal((await offline(UI_LIBS_MANIFEST_PATH)).ok, true);
  assert.equal((await offline(D3)).body, 'new');
  assert.equal((await offline(VEGA)).status, 502);
});

test('the scheme gives what the manifest names', async () => {
  const files: Record<string, string> = { [VEGA]: 'vega', [D3]: 'other bytes' };
  const manifest = manifestOf({ [VEGA]: 'vega', [D3]: 'd3' }).body as string;
  const asked: string[] = [];
  let isAway = true;
  const handler = createUiLibsProtocolHandler(async path => {
    asked.push(path);
    const body = path === UI_LIBS_MANIFEST_PATH ? (isAway ? undefined : manifest) : files[path];
    return { ok: body !== undefined, status: 200, body: body ?? '' };
  });
  const get = (path: string, method = 'GET') => handler({ method, url: `vesk-ui-libs://core${path}` });
  assert.equal((await get(VEGA)).status, 404);
  isAway = false;
  const answer = await get(VEGA);
  assert.equal(await answer.text(), 'vega');
  assert.equal(answer.headers.get('content-type'), 'text/javascript; charset=utf-8');
  assert.equal((await get(D3)).status, 502);
  assert.equal((await get(VEGA, 'POST')).status, 405);
  asked.length = 0;
  for (const path of [
    `${VEGA}?v=1`,
    `${VEGA}#x`,
    UI_LIBS_MANIFEST_PATH,
    D3.replace('d3.js', 'x.js'),
    '/v2/ui-libs/tiles/a/style.json',
  ]) {
    assert.equal((await get(path)).status, 404, path);
  }
  assert.deepEqual(asked, []);
  for (const url of [`https://core${VEGA}`, `vesk-ui-libs://other${VEGA}`, `vesk-ui-libs://me@core${VEGA}`]) {
    assert.equal(uiLibsPathOfSchemeUrl(url), null, url);
  }
});

test('files of maps are fetched for who is signed in, and never kept', async t => {
  const tiles = '/v2/ui-libs/tiles/world';
  for (const [path, kind] of [
    [`${tiles}/style.json`, 'style'],
    [`${tiles}/s/sea/1/2/3.pbf`, 'tile'],
    [`${tiles}/s/sea/1/2/3.svg`, null],
    [`${tiles}/glyphs/Noto%20Sans%2CArial/0-255.pbf`, 'glyphs'],
    [`${tiles}/glyphs/Noto%2cArial/0-255.pbf`, null],
    [`${tiles}/sprite@2x.png`, 'sprite'],
    ['/v2/ui-libs/tiles/World/style.json', null],
  ] as const) {
    assert.equal(uiTilePathKind(path), kind, path);
  }
  const tile = `${tiles}/s/sea/1/2/3.png`;
  const big = `${tiles}/s/sea/1/2/4.png`;
  const { url, asked } = await core(t, {
    [tile]: { type: 'image/png', body: 'png' },
    [big]: { type: 'image/png', body: Buffer.alloc(UI_TILE_SOURCE_MAX_BYTES + 1) },
    [`${tiles}/style.json`]: { status: 429, headers: { 'retry-after': '30' } },
    [`${tiles}/sprite.png`]: { status: 503, headers: { 'retry-after': 'soon' } },
    [`${tiles}/s/sea/1/2/3.pbf`]: { type: 'image/png' },
  });
  let token = '';
  const fetchTile = createUiTilesFetch({ coreBaseUrl: url, token: () => token });
  const handler = createUiLibsProtocolHandler(async () => ({ ok: false, status: 502, body: '' }), fetchTile);
  const get = (path: string) => handler({ method: 'GET', url: `vesk-ui-libs://core${path}` });
  assert.equal((await get(tile)).status, 401);
  assert.deepEqual(asked, []);
  token = ' secret ';
  const answer = await get(tile);
  assert.equal(await answer.text(), 'png');
  assert.equal(answer.headers.get('cache-control'), 'no-store');
  assert.deepEqual(asked, [`${tile} Bearer secret`]);
  assert.equal((await get(big)).status, 502);
  assert.equal((await get(`${tiles}/s/sea/1/2/3.pbf`)).status, 502);
  const later = await get(`${tiles}/style.json`);
  assert.deepEqual([later.status, later.headers.get('retry-after')], [429, '30']);
  const unclear = await get(`${tiles}/sprite.png`);
  assert.deepEqual([unclear.status, unclear.headers.get('retry-after')], [503, null]);
});
