import assert from 'node:assert/strict';
import { test } from 'node:test';
import { desktopRendererCsp, withPolicyHeader } from './contentSecurityPolicy.ts';

const directives = (policy: string) =>
  new Map(policy.split('; ').map(it => [it.split(' ')[0]!, it.split(' ').slice(1)] as const));

test('a release admits no inline script, no media and no server but the preview frames', () => {
  const policy = directives(desktopRendererCsp(true));
  assert.deepEqual(policy.get('script-src'), ["'self'", 'vesk-ui-libs:']);
  assert.deepEqual(policy.get('connect-src'), ["'self'", 'blob:', 'data:', 'vesk-ui-libs:']);
  for (const name of ['media-src', 'object-src', 'base-uri', 'frame-ancestors', 'form-action']) {
    assert.deepEqual(policy.get(name), ["'none'"], name);
  }
  const frames = policy.get('frame-src')!;
  assert.deepEqual(frames.slice(0, 3), ["'self'", 'blob:', 'vesk-artifact:']);
  assert.ok(frames.slice(3).every(source => source.startsWith('https://')));
});

test('the development server may reload the page', () => {
  const policy = directives(desktopRendererCsp(false, ['http://127.0.0.1:4000'], 'http://localhost:5173'));
  assert.deepEqual(policy.get('script-src'), ["'self'", 'vesk-ui-libs:', "'unsafe-inline'"]);
  assert.deepEqual(policy.get('connect-src')!.slice(3), [
    'http://127.0.0.1:4000',
    'vesk-ui-libs:',
    'ws://localhost:5173',
  ]);
});

test('our policy replaces those that a response brings', () => {
  const headers = { 'content-security-policy': ['x'], 'Content-Security-Policy-Report-Only': ['y'], Server: ['z'] };
  assert.deepEqual(withPolicyHeader(headers, 'p'), { Server: ['z'], 'Content-Security-Policy': ['p'] });
  assert.deepEqual(withPolicyHeader(undefined, 'p'), { 'Content-Security-Policy': ['p'] });
});
