import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bansScripts } from './onlyRead.ts';

test('a policy tells whether any script can run', () => {
  const cases: [policy: string, bans: boolean][] = [
    ['', false],
    ["default-src 'none'; img-src data:", true],
    ["default-src 'none'; script-src 'none'; sandbox", true],
    ["default-src 'none'; script-src 'sha256-a'; script-src-attr 'none'", false],
    ["default-src 'self'; script-src-elem 'none'", false],
    ["script-src 'none'; script-src-attr 'unsafe-inline'", false],
    ["img-src 'none'", false],
  ];
  for (const [policy, bans] of cases) assert.equal(bansScripts(policy), bans, policy);
});
