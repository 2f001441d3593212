import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  readAssistantRunSshFact,
  readAssistantRunVpnFact,
  readAssistantRunWebCrawlFacts,
  readAssistantRunWebCrawlTakeover,
} from './networkSessionFacts.ts';

/** Which changes a fact bears, and which cost it whole. */
function check(read: (value: unknown) => unknown, fact: object, readable: object[], refused: object[]) {
  for (const more of [{}, ...readable])
    assert.deepEqual(read({ ...fact, ...more }), { ...fact, ...more }, JSON.stringify(more));
  for (const more of [...refused, { more: 1 }]) {
    assert.equal(read({ ...fact, ...more }), null, JSON.stringify(more));
  }
}

test('a session names a reason exactly when it failed', () => {
  const choice = { provider: 'openvpn', profile: 'Office', state: 'available' };
  const vpn = {
    v: 1,
    tool: 'vpn.connect',
    state: 'connected',
    provider: 'openvpn',
    profile: 'Office',
    choices: [],
    reasonCode: null,
    message: null,
  };
  const missing = { state: 'needs_profile', reasonCode: 'needs_profile' };
  check(
    readAssistantRunVpnFact,
    vpn,
    [
      { state: 'error', reasonCode: 'daemon_failed', message: 'It did not start.' },
      { ...missing, choices: [choice, choice] },
      { state: 'status', choices: [choice] },
    ],
    [
      { state: 'error' },
      { reasonCode: 'daemon_failed' },
      { ...missing, reasonCode: 'other' },
      { choices: [choice] },
      { state: 'error', reasonCode: 'x', choices: [choice] },
      { state: 'status', choices: [{ ...choice, profile: '' }] },
      { provider: undefined },
    ],
  );
  const ssh = {
    v: 1,
    tool: 'ssh.exec',
    state: 'completed',
    host: 'server.example',
    port: null,
    user: 'me',
    reasonCode: null,
    message: null,
  };
  check(
    readAssistantRunSshFact,
    ssh,
    [{ port: 65_535 }, { state: 'error', reasonCode: 'auth_failed' }],
    [{ port: 0 }, { port: 65_536 }, { reasonCode: 'auth_failed' }, { state: 'error' }, { host: 'a b' }],
  );
});

test('the counts of a crawl add up, and only the user is asked to pass its blocked pages', () => {
  const page = { url: 'https://example.com/a', class: 'captcha', httpStatus: null, suggestedAction: 'user_takeover' };
  const crawl = {
    crawlId: 'crawl-0123456789abcdef',
    attachmentId: null,
    startUrl: 'https://example.com/',
    pages: { total: 5, fetched: 3, blocked: 1, failed: 1 },
    blocked: [page],
  };
  const at = '2026-01-01T00:00:00Z';
  const attachmentId = 'assistant_attachment_0123456789abcdef0123456789abcdef';
  check(
    readAssistantRunWebCrawlFacts,
    { v: 1, ...crawl, stopped: false, startedAt: at, finishedAt: at },
    [{ attachmentId }, { crawlId: null }, { blocked: [] }, { blocked: [{ ...page, class: 'error_page' }] }],
    [
      { crawlId: null, attachmentId },
      { pages: { ...crawl.pages, failed: 0 } },
      { blocked: [page, page] },
      { blocked: [{ ...page, httpStatus: 99 }] },
      { blocked: [{ ...page, suggestedAction: undefined }] },
    ],
  );
  const choices = ['stop', 'take_over', 'skip_pages'];
  check(
    readAssistantRunWebCrawlTakeover,
    { state: 'needs_user_takeover', ...crawl, choices },
    [{ pages: { ...crawl.pages, total: 9 } }],
    [
      { blocked: [] },
      { blocked: [{ ...page, suggestedAction: null }] },
      { blocked: [{ ...page, class: 'error_page' }] },
      { choices: choices.slice(1) },
    ],
  );
});
