import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createSandboxedChildView,
  enforceSandboxedWebPreferences,
  HARDENED_WEB_PREFERENCES,
  processSandboxState,
  sandboxDisablingSwitch,
} from './sandboxPolicy.ts';

test('preferences are hardened, and a wish for less creates nothing', () => {
  assert.deepEqual(enforceSandboxedWebPreferences({ preload: '/p.js', sandbox: true, webviewTag: undefined }, 'main'), {
    preload: '/p.js',
    ...HARDENED_WEB_PREFERENCES,
  });
  for (const [key, value] of Object.entries({ ...HARDENED_WEB_PREFERENCES, offscreen: false })) {
    for (const weaker of [!value, value ? 0 : 1]) {
      assert.throws(
        () => enforceSandboxedWebPreferences({ [key]: weaker }, 'preview view'),
        {
          code: 'sandbox_policy_violation',
          message: `preview view: refused web preferences that weaken the sandbox (${key})`,
        },
        JSON.stringify(weaker),
      );
    }
  }
});

test('the sandbox state of a process is read from the metrics', () => {
  const metrics = [{ pid: 1, sandboxed: true }, { pid: 2, sandboxed: false }, { pid: 3 }, null];
  const states = [1, 2, 3, 4].map(pid => processSandboxState(metrics, pid));
  assert.deepEqual(states, ['sandboxed', 'unsandboxed', 'unreported', 'missing']);
  assert.equal(processSandboxState(null, 1), 'missing');
});

test('a view is made only with hardened preferences, and nothing shows behind its page', () => {
  const made: object[] = [];
  const create = (preferences: object) => {
    const view = { preferences, color: '', setBackgroundColor: (color: string) => void (view.color = color) };
    made.push(view);
    return view;
  };
  const view = createSandboxedChildView(create, { partition: 'one' }, 'a view');
  assert.deepEqual([view.preferences, view.color], [{ partition: 'one', ...HARDENED_WEB_PREFERENCES }, '#00000000']);
  assert.throws(
    () => createSandboxedChildView(create, { sandbox: false }, 'a view'),
    /^SandboxPolicyViolation: a view/,
  );
  assert.equal(made.length, 1);
});

test('a switch that takes the sandbox away is found', () => {
  assert.equal(sandboxDisablingSwitch({ hasSwitch: name => name === 'no-sandbox' }), 'no-sandbox');
  assert.equal(sandboxDisablingSwitch({ hasSwitch: () => false }), null);
});
