import assert from 'node:assert/strict';
import { test } from 'node:test';
import { enforceSandboxedWebPreferences, HARDENED_WEB_PREFERENCES, processSandboxState } from './sandboxPolicy.ts';

test('preferences are hardened, and a wish for less creates nothing', () => {
  assert.deepEqual(enforceSandboxedWebPreferences({ preload: '/p.js', sandbox: true, webviewTag: undefined }, 'main'), {
    preload: '/p.js',
    ...HARDENED_WEB_PREFERENCES,
  });
  for (const [key, value] of Object.entries({ ...HARDENED_WEB_PREFERENCES, offscreen: false })) {
    for (const weaker of [!value, value ? 0 : 1]) {
      assert.throws(() => enforceSandboxedWebPreferences({ [key]: weaker }, 'preview view'), {
        code: 'sandbox_policy_violation',
        message: `preview view: refused web preferences that weaken the sandbox (${key})`,
      });
    }
  }
});

test('the sandbox state of a process is read from the metrics', () => {
  const metrics = [{ pid: 1, sandboxed: true }, { pid: 2, sandboxed: false }, { pid: 3 }, null];
  const states = [1, 2, 3, 4].map(pid => processSandboxState(metrics, pid));
  assert.deepEqual(states, ['sandboxed', 'unsandboxed', 'unreported', 'missing']);
  assert.equal(processSandboxState(null, 1), 'missing');
});
