import assert from 'node:assert/strict';
import { test } from 'node:test';
import { devRendererOrigin, rendererUrlTrust } from './rendererAddress.ts';

test('only our own pages are trusted, and the development server in an unpackaged build', () => {
  const dev = (url: string, isPackaged = false) => devRendererOrigin({ VESKBRELL_DEV_RENDERER_URL: url }, isPackaged);
  assert.equal(dev('http://localhost:5173/index.html'), 'http://localhost:5173');
  assert.equal(dev('http://[::1]:5173'), 'http://[::1]:5173');
  for (const url of ['https://localhost:5173', 'http://localhost.evil.test', 'http://10.0.0.1', 'file:///a', 'x', '']) {
    assert.equal(dev(url), null, url);
  }
  assert.equal(dev('http://localhost:5173', true), null);

  const isTrusted = rendererUrlTrust('http://localhost:5173');
  const cases: [string, boolean][] = [
    ['app://renderer/index.html#/chat', true],
    ['http://localhost:5173/src/', true],
    ['http://localhost:5174/', false],
    ['app://renderer.evil/index.html', false],
    ['app://renderer:80/index.html', false],
    ['app://renderer@evil/index.html', false],
    ['app://me@renderer/index.html', false],
    ['file:///renderer/index.html', false],
    ['about:blank', false],
    ['', false],
  ];
  for (const [url, trusted] of cases) assert.equal(isTrusted(url), trusted, url);
  assert.equal(rendererUrlTrust(null)('http://localhost:5173/'), false);
});
