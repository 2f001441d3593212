import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hasGivenUp, readinessOf } from './readiness.ts';

const well = {
  lifecycle: 'running',
  featureEnabled: true,
  dispatchEnabled: true,
  device: { name: 'desk', nodeId: 'n', online: true, reason: null },
  agent: null,
} as const;
const outdated = { state: 'upgrade_required', upgradeRequired: true, hostAttached: true, lastError: null } as const;

test('this computer counts as ready only where a task would get through to the end', () => {
  const cases = [
    ['ready', {}],
    ['away', { device: { ...well.device, online: false } }],
    ['starting', { device: { ...well.device, online: false, isUntried: true } }],
    ['inCloud', { dispatchEnabled: false }],
    ['paused', { agent: outdated as never, dispatchEnabled: false }],
    ['degraded', { lifecycle: 'degraded' }],
    ['crash_loop', { lifecycle: 'crash_loop', agent: outdated as never }],
  ] as const;
  for (const [expected, changed] of cases) assert.equal(readinessOf({ ...well, ...changed }), expected);
});

test('no restart is offered where it cannot help', () => {
  const offered = (lifecycle: Parameters<typeof hasGivenUp>[0]['lifecycle'], featureEnabled = true) =>
    hasGivenUp({ lifecycle, featureEnabled });
  assert.deepEqual(
    [
      offered('stopped'),
      offered('degraded'),
      offered('stopped', false),
      offered('restarting'),
      offered('incompatible'),
    ],
    [true, true, false, false, false],
  );
});
