import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { test } from 'node:test';
import { type ConnectorPlace, withConnector } from './client.ts';
import { ConnectorFailure } from './failure.ts';

const SERVER = new URL(import.meta.resolve('@modelcontextprotocol/server-everything/dist/index.js')).pathname;

const program = (args: string[], more: object = {}): ConnectorPlace => ({
  launch: { command: process.execPath, args, cwd: homedir(), ...more },
});
const tools = (place: ConnectorPlace, patienceMs = 20_000) =>
  withConnector(place, async (client, options) => (await client.listTools({}, options)).tools.length, { patienceMs });

async function freePort() {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  await once(server, 'close');
  return port;
}

test('a connector that cannot be used says why', async t => {
  const refusing = createServer((_, response) => void response.writeHead(503).end()).listen(0, '127.0.0.1');
  const page = createServer((_, response) => void response.setHeader('content-type', 'text/html').end('<h1>Hi</h1>'));
  page.listen(0, '127.0.0.1');
  t.after(() => [refusing.close(), page.close()]);
  await Promise.all([once(refusing, 'listening'), once(page, 'listening')]);
  const at = (port: number): ConnectorPlace => ({ url: `http://127.0.0.1:${port}/mcp`, isLegacy: false, headers: {} });
  const of = (server: typeof page) => at((server.address() as AddressInfo).port);
  const cases: [ConnectorPlace, string, string, number?][] = [
    [program([], { command: 'no-such-program-here' }), 'failed', 'program_missing'],
    [program(['-e', '']), 'failed', 'program_ended'],
    [program(['-e', 'setInterval(() => {}, 1000)']), 'failed', 'no_answer', 500],
    [program([], { cwd: '/no/such/folder' }), 'failed', 'folder_missing'],
    [at(await freePort()), 'unreachable', 'connection_refused'],
    [of(refusing), 'failed', 'http_status'],
    [of(page), 'failed', 'no_connector'],
  ];
  for (const [place, status, reason, patienceMs] of cases) {
    const failure = await tools(place, patienceMs).then(
      () => null,
      error => error,
    );
    assert(failure instanceof ConnectorFailure, String(failure));
    assert.deepEqual([failure.status, failure.detail.reason], [status, reason]);
  }
});

test('a program and an address answer alike', async t => {
  const count = await tools(program([SERVER, 'stdio']));
  assert(count > 5);
  const port = await freePort();
  const server = spawn(process.execPath, [SERVER, 'streamableHttp'], { env: { PORT: String(port) } });
  t.after(() => server.kill());
  await once(server.stderr, 'data');
  assert.equal(await tools({ url: `http://127.0.0.1:${port}/mcp`, isLegacy: false, headers: {} }), count);
});
