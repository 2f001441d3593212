import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  browserExtensionTabGrantPhase,
  readBrowserExtensionFrame,
  readBrowserExtensionHostList,
  readBrowserExtensionPairing,
  readBrowserExtensionTabGrant,
} from './browserExtensionFacts.ts';

const hex = 'a'.repeat(32);
const at = '2026-01-01T00:00:00Z';
const host = {
  hostId: `browser_host_${hex}`,
  kind: 'browser_extension',
  label: 'Work',
  browser: 'chrome',
  extensionVersion: '1.12.3',
  state: 'online',
  lastSeenAt: null,
  createdAt: at,
  capabilities: { sitePermission: 'all', tools: ['browser.click'], screenshot: true, frames: false },
  activity: { runId: null, takenOver: false, awaitingConfirmation: false, url: null, title: null },
};

test('a host that does not read is left out, and the first eight are looked at', () => {
  const read = (hosts: unknown[]) => readBrowserExtensionHostList({ ok: true, hosts, selectedHostId: null })?.hosts;
  assert.equal(read(Array(10).fill(host))?.length, 8);
  assert.equal(read([host])?.[0]?.tabGrants, false);
  for (const wrong of [
    { label: ' Work' },
    { label: '' },
    { extensionVersion: '1.2' },
    { extensionVersion: '1.2.12345' },
    { capabilities: { ...host.capabilities, newer: true } },
    { capabilities: { ...host.capabilities, tools: ['browser.fly'] } },
    { kind: 'desktop' },
  ]) {
    assert.equal(read([{ ...host, ...wrong }, host])?.length, 1, JSON.stringify(wrong));
  }
});

test('pairings name an origin without a path, and frames may be empty', () => {
  const pairing = { ok: true, code: 'AB12-CD34', expiresAt: at };
  const read = (coreOrigin: string) => readBrowserExtensionPairing({ ...pairing, coreOrigin })?.coreOrigin;
  assert.equal(read('http://localhost:8080'), 'http://localhost:8080');
  assert.equal(read('https://core.example/'), undefined);
  const frame = { mimeType: 'image/png', data: '', width: 1, height: 1, url: null, title: null, capturedAt: at };
  assert.equal(readBrowserExtensionFrame({ ok: true, frame, more: 1 })?.data, '');
  assert.equal(readBrowserExtensionFrame({ ok: true, frame: { ...frame, width: 16_385 } }), null);
  assert.equal(readBrowserExtensionFrame({ ok: true, frame: { ...frame, mimeType: 'image/gif' } }), null);
});

test('a grant holds for the origins of one site, and tells how it stands', () => {
  const grant = {
    grantId: `browser_grant_${hex}`,
    hostId: host.hostId,
    conversationId: 'c',
    tabRef: 't12',
    windowId: null,
    site: 'example.com',
    origins: ['https://example.com:8443'],
    state: 'active',
    pauseReason: null,
    revokeReason: null,
    controlEpoch: 0,
    documentEpoch: 0,
    url: null,
    title: null,
    createdAt: at,
    lastActionAt: null,
    revokedAt: null,
  };
  assert.deepEqual(readBrowserExtensionTabGrant(grant), grant);
  for (const wrong of [
    { origins: [] },
    { origins: Array(17).fill('https://example.com') },
    { origins: ['https://example.com/a'] },
    { origins: ['https://Example.com'] },
    { tabRef: '12' },
    { newer: 1 },
  ]) {
    assert.equal(readBrowserExtensionTabGrant({ ...grant, ...wrong }), null, JSON.stringify(wrong));
  }
  const phases: [Parameters<typeof browserExtensionTabGrantPhase>, string][] = [
    [[{ state: 'revoked', pauseReason: 'user_stopped' }], 'ended'],
    [[{ state: 'active', pauseReason: null }], 'working'],
    [[{ state: 'active', pauseReason: null }, { runActive: false }], 'ready'],
    [[{ state: 'paused', pauseReason: 'user_takeover' }], 'taken_over'],
    [[{ state: 'paused', pauseReason: 'cross_domain' }], 'cross_domain'],
    [[{ state: 'suspended', pauseReason: 'user_stopped' }], 'stopped'],
    [[{ state: 'paused', pauseReason: null }], 'paused'],
  ];
  for (const [given, phase] of phases) assert.equal(browserExtensionTabGrantPhase(...given), phase, phase);
});
