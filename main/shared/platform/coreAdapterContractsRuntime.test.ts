import assert from 'node:assert/strict';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import * as adapter from '../../../core-adapter/index.ts';
import * as facade from '../../../core-contracts/domains/contracts.ts';
import { coreContracts, loadCoreContracts } from './coreAdapterContractsRuntime.ts';
import { normalizeDesktopDeviceRegistrySnapshot } from './deviceRegistryContracts.ts';

test('the contract file is the same facade that everybody else sees', async t => {
  assert.deepStrictEqual({ ...adapter, ...facade }, { ...adapter });
  assert.equal(coreContracts().normalizeRequestRoutingTarget('desktop'), 'runtime_agent');
  const folder = await mkdtemp(join(tmpdir(), 'contracts-'));
  t.after(() => rm(folder, { recursive: true }));
  const [gone, foreign] = [join(folder, 'gone.cjs'), join(folder, 'contracts.cjs')];
  await writeFile(foreign, 'exports.normalizeRequestRoutingTarget = 1;');
  assert.throws(() => loadCoreContracts([gone]), /missing from .*gone/);
  assert.throws(() => loadCoreContracts([gone, foreign]), /contracts\.cjs lacks getVeskUseGuardDecision/);
});

test('companions that come as devices are listed once', () => {
  const devices = [{ id: 'a', currentUrl: 'https://a.example/' }];
  const snapshot = normalizeDesktopDeviceRegistrySnapshot({ devices, source: 'core' }, { browserAgents: devices });
  assert.deepStrictEqual([snapshot.total, snapshot.browserAgents.length, snapshot.source], [1, 1, 'core']);
  assert.equal(normalizeDesktopDeviceRegistrySnapshot({ devices }).total, 2);
});
