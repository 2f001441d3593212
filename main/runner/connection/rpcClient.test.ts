import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { hostError } from './hostError.ts';
import { LocalRunnerRpcClient, type LocalRunnerRpcError, type RpcClientOptions } from './rpcClient.ts';

/** A client and the raw other end of its socket. */
async function connected(t: TestContext, options: Partial<RpcClientOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'rpc-'));
  const socketPath = join(folder, 's');
  const server = createServer();
  const accepted = new Promise<Socket>(resolve => server.on('connection', resolve));
  await new Promise<void>(resolve => void server.listen(socketPath, resolve));
  const closed: string[] = [];
  const client = await LocalRunnerRpcClient.connect({ socketPath, onClose: why => closed.push(why), ...options });
  const peer = await accepted;
  const heard: Record<string, unknown>[] = [];
  let waiting = () => {};
  let rest = '';
  peer.on('data', chunk => {
    const lines = (rest + chunk).split('\n');
    rest = lines.pop()!;
    heard.push(...lines.map(line => JSON.parse(line)));
    waiting();
  });
  peer.on('error', () => {});
  t.after(() => {
    client.close();
    peer.destroy();
    server.close();
    rmSync(folder, { recursive: true, force: true });
  });
  return {
    client,
    peer,
    closed,
    heard,
    say: (message: unknown) => void peer.write(`${JSON.stringify(message)}\n`),
    async until(count: number) {
      while (heard.length < count) await new Promise<void>(resolve => (waiting = resolve));
      return heard[count - 1]!;
    },
  };
}

const codeOf = (work: Promise<unknown>) =>
  work.then(
    () => 'answered',
    (error: LocalRunnerRpcError) => error.code,
  );

test('an answer reaches the request with its number, whatever comes in between and however it is cut', async t => {
  const notified: unknown[] = [];
  const { client, peer, until, say } = await connected(t, {
    onNotification: (method, params) => notified.push([method, params]),
  });
  const [first, second] = [client.request('a', { x: 1 }), client.request('b')];
  assert.deepEqual(await until(2), { jsonrpc: '2.0', id: 2, method: 'b', params: {} });
  const text = ['no json', '[]', '', '{"method":"told","id":null,"params":[1]}', '{"id":"1","result":0}'].join('\r\n');
  peer.write(text);
  peer.write('\n{"id":2,"result":"z');
  say({ id: 1, result: 'x' });
  await new Promise(resolve => setImmediate(resolve));
  peer.write('{"id":1,"result":{"ok":true}}\n{"id":2}\n{"id":99,"result":1}\n');
  assert.deepEqual(await first, { ok: true });
  assert.equal(await second, undefined);
  assert.deepEqual(notified, [['told', [1]]]);
});

test('a refusal carries the reason of the Runner, when it is a well-formed one', async t => {
  const { client, say } = await connected(t);
  const cases: [error: object, code: string][] = [
    [{ code: -32601, data: { code: 'binding_not_found' } }, 'runner_method_unsupported'],
    [{ code: -32000, data: { code: 'binding_not_found', details: { status: 409 } } }, 'binding_not_found'],
    [{ code: -32000, data: { code: 'not a code' } }, 'runner_request_failed'],
    [{}, 'runner_request_failed'],
  ];
  for (const [at, [error, code]] of cases.entries()) {
    const asked = client.request('x');
    say({ id: at + 1, error: { message: 'm'.repeat(600), ...error } });
    await assert.rejects(asked, (failure: LocalRunnerRpcError) => {
      assert.equal(failure.code, code);
      assert.equal(failure.message.length, 500);
      assert.deepEqual(failure.data, (error as { data?: unknown }).data ?? null);
      return true;
    });
  }
});

test('the Runner is answered too, and learns nothing of a failure but its code', async t => {
  const { say, until } = await connected(t, {
    async onRequest(method) {
      if (method === 'nothing') return undefined;
      throw method === 'unknown' ? hostError('host_method_unsupported') : new Error('secret path');
    },
  });
  for (const [at, method] of ['nothing', 'unknown', 'broken'].entries()) say({ id: `r${at}`, method });
  await until(3);
  const answers = (await Promise.all([until(1), until(2), until(3)])).map(({ result, error }) => error ?? result);
  assert.deepEqual(answers, [
    null,
    { code: -32601, message: 'Method not found' },
    { code: -32000, message: 'host_request_failed', data: { code: 'host_request_failed' } },
  ]);
});

test('however a connection ends, no request is left without an end', async t => {
  await t.test('too many at once, or too slow', async t => {
    const { client, until, say } = await connected(t);
    assert.equal(await codeOf(client.request('slow', {}, { timeoutMs: 1 })), 'runner_request_timeout');
    const pending = Array.from({ length: 256 }, () => codeOf(client.request('x')));
    assert.equal(await codeOf(client.request('x')), 'runner_busy');
    await until(257);
    say({ id: 2, result: 1 });
    assert.equal(await pending[0], 'answered');
    void codeOf(client.request('next'));
    assert.equal((await until(258))['id'], 258);
    client.close();
    assert.deepEqual(new Set(await Promise.all(pending.slice(1))), new Set(['runner_disconnected']));
  });
  await t.test('the Runner dies in the middle of a line', async t => {
    const { client, peer, closed } = await connected(t);
    const asked = codeOf(client.request('x'));
    peer.write(`{"id":1,"result":"${'x'.repeat(1_000_000)}`, () => peer.destroy());
    assert.equal(await asked, 'runner_disconnected');
    assert.equal(await codeOf(client.request('x')), 'runner_disconnected');
    client.close();
    assert.equal(closed.length, 1);
  });
  await t.test('a line has no end', async t => {
    const { client, peer, closed } = await connected(t, { maxLineBytes: 1_000 });
    const asked = codeOf(client.request('x'));
    peer.write('x'.repeat(1_001));
    assert.equal(await asked, 'runner_disconnected');
    assert.deepEqual(closed, ['frame_too_large']);
  });
});

test('an administrator may take as long as they like', async t => {
  const { client, until, say } = await connected(t, { requestTimeoutMs: 1 });
  const params = { privilegedChatCommands: true, purpose: 'desktop_step' };
  const patient = client.request('process.run', params, { waitForAdministrator: true });
  const other = client.request('process.run', { ...params, purpose: 'user_run' }, { waitForAdministrator: true });
  assert.equal(await codeOf(other), 'runner_request_timeout');
  await until(2);
  say({ id: 1, result: 'done' });
  assert.equal(await patient, 'done');
});

test('where nobody listens, the failure says so', async () => {
  assert.equal(await codeOf(LocalRunnerRpcClient.connect({ socketPath: '/nowhere/s' })), 'runner_not_listening');
});
