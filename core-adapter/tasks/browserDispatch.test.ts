import assert from 'node:assert/strict';
import test from 'node:test';
import {
  isExplicitBrowserContinuation,
  normalizeBrowserDispatchInfo,
  sanitizeBrowserDispatchContext,
  sanitizeBrowserPermissionDecision,
} from './browserDispatch.ts';

test('only who says so goes on with earlier work', () => {
  for (const turn of ['继续上一步', ' CONTINUE, please', 'go on', 'Resume']) {
    assert.ok(isExplicitBrowserContinuation(turn), turn);
  }
  for (const turn of ['continued fractions', 'resumes of sailors', 'go online', 'please continue']) {
    assert.ok(!isExplicitBrowserContinuation(turn), turn);
  }
  const context = sanitizeBrowserDispatchContext(
    { context: { recoveryBudget: { maxSteps: 5 }, currentTurnContextAttachments: Array(9).fill('x') } },
    'Book the ferry',
    7,
  );
  assert.deepEqual(context['recoveryBudget'], { maxSteps: 5, remainingSteps: 5, maxRetries: 1 });
  assert.deepEqual([context['planReset'], context['planId']], [true, 'new-browser-plan-7']);
  assert.equal((context['currentTurnContextAttachments'] as unknown[]).length, 6);
  assert.ok(!('permissionDecision' in context));
});

test('a permission says what it allows, and never carries what was read', () => {
  const read = (more: object) => {
    const { blocked, allowed, metadata } = sanitizeBrowserPermissionDecision({
      decision: 'desktop_local_allowed',
      metadata: { rawContentIncluded: true },
      ...more,
    })!;
    return [blocked, allowed, (metadata as Record<string, unknown>)['rawContentIncluded']];
  };
  assert.deepEqual(read({}), [false, true, false]);
  assert.deepEqual(read({ confirmationRequired: ' TRUE ' }), [true, false, false]);
  assert.equal(sanitizeBrowserPermissionDecision({ decision: ' ' }), undefined);
  assert.equal(normalizeBrowserDispatchInfo({ status: 'odd' }, () => 'ask')?.status, 'pending');
});
