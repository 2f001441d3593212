import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type BrowserUrlTier,
  checkPublicUrl,
  createUrlPolicy,
  evaluateBrowserUrl,
  isAllowedBrowserSubresource,
  readOperatorPolicy,
} from './browserUrlPolicy.ts';

const judge = (tier: BrowserUrlTier, raw: unknown, policy = createUrlPolicy()) => {
  const { verdict, code, notice } = evaluateBrowserUrl(raw, { tier, policy });
  return notice ?? code?.replace('browser_url_', '') ?? verdict;
};

test('each address is judged by its text, for the person and for the assistant', () => {
  const cases: [address: unknown, person: string, assistant: string][] = [
    ['https://example.org/a?b#c', 'allow', 'allow'],
    [' https://example.org ', 'allow', 'allow'],
    ['https://example.org.', 'allow', 'allow'],
    ['https://example.org:443', 'allow', 'allow'],
    ['https://example.org:8443', 'allow', 'port_forbidden'],
    ['https://[2606:4700::1111]/', 'allow', 'allow'],
    ['http://nas/', 'lan', 'host_forbidden'],
    ['http://printer.local/', 'lan', 'host_forbidden'],
    ['http://192.168.1.1/', 'lan', 'host_forbidden'],
    ['http://3232235777/', 'lan', 'host_forbidden'],
    ['http://0xc0.0xa8.1.1/', 'lan', 'host_forbidden'],
    ['http://[fd12::1]/', 'lan', 'host_forbidden'],
    ['http://[fd12::1]:8080/', 'lan', 'port_forbidden'],
    ['http://localhost:3000/', 'local_preview', 'port_forbidden'],
    ['http://a.localhost/', 'local_preview', 'host_forbidden'],
    ['http://127.1/', 'local_preview', 'host_forbidden'],
    ['http://0/', 'local_preview', 'host_forbidden'],
    ['http://[::1]/', 'local_preview', 'host_forbidden'],
    ['http://[::]/', 'local_preview', 'host_forbidden'],
    ['http://[::ffff:127.0.0.1]/', 'local_preview', 'host_forbidden'],
    ['http://[::ffff:8.8.8.8]/', 'allow', 'allow'],
    ['http://[::8.8.8.8]/', 'host_forbidden', 'host_forbidden'],
    ['http://[2002:808:808::]/', 'allow', 'allow'],
    ['http://[2002:a00:1::]/', 'host_forbidden', 'host_forbidden'],
    ['http://[2001:db8::1]/', 'host_forbidden', 'host_forbidden'],
    ['http://[64:ff9b::7f00:1]/', 'host_forbidden', 'host_forbidden'],
    ['http://169.254.169.254/latest', 'metadata_forbidden', 'host_forbidden'],
    ['http://[fd00:ec2::254]/', 'metadata_forbidden', 'host_forbidden'],
    ['http://metadata.google.internal/', 'metadata_forbidden', 'host_forbidden'],
    ['http://224.0.0.1/', 'host_forbidden', 'host_forbidden'],
    ['ftp://example.org/', 'scheme_forbidden', 'scheme_forbidden'],
    ['javascript:alert(1)', 'scheme_forbidden', 'scheme_forbidden'],
    ['file:///etc/passwd', 'scheme_forbidden', 'scheme_forbidden'],
    ['https://me:secret@example.org/', 'credentials_forbidden', 'credentials_forbidden'],
    ['https://exa\tmple.org/', 'invalid', 'invalid'],
    ['https://example.org/a b', 'invalid', 'invalid'],
    [`https://example.org/${'a'.repeat(8_192)}`, 'invalid', 'invalid'],
    ['', 'invalid', 'invalid'],
    [null, 'invalid', 'invalid'],
  ];
  for (const [address, person, assistant] of cases) {
    assert.equal(judge('user_opened', address), person, `${address} for the person`);
    assert.equal(judge('vesk_driven', address), assistant, `${address} for the assistant`);
  }
  assert.equal(evaluateBrowserUrl('http://a.org/#b', { tier: 'user_opened' }).url, 'http://a.org/#b');
  assert.equal(checkPublicUrl('http://a.org/#b').url.href, 'http://a.org/');
  assert.throws(() => evaluateBrowserUrl('http://a.org', { tier: 'other' as BrowserUrlTier }), TypeError);
});

test('the lists of an operator bind both, and the allow list only what is public', () => {
  const deny = createUrlPolicy({ deny: ['nas', 'Example.org', 4] });
  assert.equal(judge('user_opened', 'http://nas/', deny), 'denied');
  assert.equal(judge('vesk_driven', 'https://shop.example.org', deny), 'denied');
  assert.equal(judge('vesk_driven', 'https://myexample.org', deny), 'allow');
  const allow = createUrlPolicy({ allow: ['example.org'] });
  assert.equal(judge('user_opened', 'http://nas/', allow), 'lan');
  assert.equal(judge('user_opened', 'http://localhost/', allow), 'local_preview');
  assert.equal(judge('user_opened', 'https://example.net/', allow), 'not_allowlisted');
  assert.equal(judge('vesk_driven', 'https://9.9.9.9/', allow), 'not_allowlisted');
  assert.deepEqual(createUrlPolicy({ extraPorts: ' 8080, 08080,70000 ,8080,abc' }).extraPorts, ['8080']);
  assert.deepEqual(createUrlPolicy({ extraPorts: 8080 }).extraPorts, ['8080']);
  const operator = { deny: ['a.org'], extraPorts: '8080' };
  for (const body of [{ policy: { operator } }, { operator }]) {
    assert.deepEqual(readOperatorPolicy(body).policy, createUrlPolicy({ deny: ['a.org'] }), JSON.stringify(body));
  }
});

test('the requests of a page follow the tier of its tab', () => {
  const cases: [address: string, person: boolean, assistant: boolean][] = [
    ['data:text/plain,a', true, true],
    ['blob:https://a.org/1', true, true],
    ['wss://a.org/', true, true],
    ['ws://nas/', true, false],
    ['ws://[::1]/', false, false],
    ['http://127.0.0.1:8080/', false, false],
    ['chrome://settings', false, false],
    ['not an address', false, false],
  ];
  for (const [address, person, assistant] of cases) {
    assert.equal(isAllowedBrowserSubresource(address, 'user_opened'), person, address);
    assert.equal(isAllowedBrowserSubresource(address, 'vesk_driven'), assistant, address);
  }
});
