import assert from 'node:assert/strict';
import { test } from 'node:test';
import { countWork } from '../../../shared/testing/countWork.ts';
import { redactLogText } from './redaction.ts';

const homeDir = '/Users/jo doe';
const KEY = 'Zk3v9QmTq0a-LxYp7RwE5uNc8BdHsFj2GiKoV1tWzXb';
const PEM = `-----BEGIN PRIVATE KEY-----\nMC4CAQAwBQYDK2VwBCIEIA\n-----END PRIVATE KEY-----`;

test('credentials and the home folder are masked, also on a second run', () => {
  const cases: [string, string][] = [
    ['GET /x Authorization: Basic am86cHc= \nnext', 'GET /x Authorization: [redacted]\nnext'],
    ['{"cookie":"a=b; c=d","x":1}', '{"cookie":"[redacted]","x":1}'],
    ['sent bearer abcDEF123.456', 'sent bearer [redacted]'],
    ['curl --api-key abc --password hunter -v', 'curl --api-key [redacted] --password [redacted] -v'],
    ['DB_PASSWORD=correct horse', 'DB_PASSWORD=[redacted] horse'],
    ['{"accessToken":"a \\"b\\" c","n":1}', '{"accessToken":"[redacted]","n":1}'],
    ["{ refreshToken: 'abc' }", "{ refreshToken: '[redacted]' }"],
    ['userToken: 4f9a81', 'userToken: [redacted]'],
    [
      'veskbrell://auth/callback?code=abc&state=def&provider=google',
      'veskbrell://auth/callback?code=[redacted]&state=[redacted]&provider=google',
    ],
    ['proxy http://jo:pw@proxy:80/', 'proxy http://[redacted]@proxy:80/'],
    [`signed ${KEY} ok`, 'signed [redacted] ok'],
    ['sk-live-0123456789abcdef and eyJhbGciOiJFUzI1NiJ9.eyJzdWIiOiJqbyJ9.c2ln', '[redacted] and [redacted]'],
    [`key ${PEM} end`, 'key [redacted] end'],
    [PEM.slice(0, -10), '[redacted]'],
    ['open /Users/jo doe/a.txt, file:///Users/jo%20doe/b, /Users/jo doe', 'open ~/a.txt, file://~/b, ~'],
  ];
  for (const [text, expected] of cases) {
    const once = redactLogText(text, { homeDir });
    assert.equal(once, expected);
    assert.equal(redactLogText(once, { homeDir }), once);
  }
});

test('codes, counts, references and ordinary sentences stay readable', () => {
  const lines = [
    'Secure storage failed to decrypt userToken: Error while decrypting',
    'Auth callback dropped (token_in_code_callback): code_missing',
    'tokens: 5120, maxTokens=4096, token_count: 12',
    'Unexpected token < in JSON at position 0',
    `run agent_run_${'0123456789abcdef'.repeat(2)} digest ${'0123456789abcdef'.repeat(4)}`,
    'code=ENOENT state: queued',
    'Password: \nroot',
    'open /Users/jo does/a.txt',
  ];
  for (const line of lines) assert.equal(redactLogText(line, { homeDir }), line, JSON.stringify(line));
});

test('no text makes it slow', () => {
  const pieces = [
    'a',
    'eyJ-',
    'token',
    'token=',
    'token ',
    '-----BEGIN PRIVATE KEY-----',
    'a://',
    'Aa1-',
    'cookie:',
    ' ',
    '"\\',
    '--',
  ];
  for (const piece of pieces) {
    const text = piece.repeat(200_000 / piece.length);
    const worked = countWork();
    redactLogText(text, { homeDir });
    assert.ok(worked() < 2000, piece);
  }
});
