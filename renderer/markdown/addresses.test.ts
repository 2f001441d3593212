import assert from 'node:assert/strict';
import test from 'node:test';
import { linkAddress } from './addresses.ts';

test('links lead to the web, to this computer or to a mail, and nowhere else', () => {
  const cases: [string, string | null][] = [
    ['https://example.com/a?b=1&amp;c=2', 'https://example.com/a?b=1&c=2'],
    ['mailto:lena@example.com', 'mailto:lena@example.com'],
    [
      'mailto:lena@example.com?bcc=eve@evil.test&subject=a%20b&attach=/etc/passwd',
      'mailto:lena@example.com?subject=a%20b',
    ],
    ['mailto:lena@example.com%3Fbcc=eve@evil.test', null],
    ['mailto:lena@example.com%0D%0ABcc:eve@evil.test', null],
    ['http://localhost:3000/a', 'http://localhost:3000/a'],
    ['http://me:secret@localhost:3000/', null],
    ['http://example.com', 'http://example.com/'],
    ['javascript:alert(1)', null],
    ['java\nscript:alert(1)', null],
    ['&#106;avascript:alert(1)', null],
    ['file:///etc/passwd', null],
    ['veskbrell://auth/callback?code=1', null],
    ['data:text/html,<script>', null],
    ['/settings', null],
    ['', null],
  ];
  for (const [href, address] of cases) assert.equal(linkAddress(href), address, href);
});
