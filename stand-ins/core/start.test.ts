import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { hubRoutes } from '../../core-contracts/hub/routes.ts';
import { until } from '../../shared/testing/until.ts';
import { startLocalCore } from './start.ts';

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await new Promise(resolve => server.once('listening', resolve));
  const { port } = server.address() as { port: number };
  await new Promise(resolve => server.close(resolve));
  return port;
}

test('two starts share one Core, which outlives the one that opened it', { timeout: 60_000 }, async t => {
  const folder = mkdtempSync(join(tmpdir(), 'started-core-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const ports = { bff: await freePort(), gateway: await freePort() };
  const first = await startLocalCore({ folder, ports });
  const second = await startLocalCore({ folder, ports });
  t.after(second.close);
  assert.deepEqual([second.gatewayUrl, second.people], [first.gatewayUrl, first.people]);

  const isThere = async () => (await fetch(first.gatewayUrl + hubRoutes.health.path()).catch(() => null))?.ok === true;
  await first.close();
  assert.equal(await isThere(), false);
  await until('Core is there again', isThere);
});
