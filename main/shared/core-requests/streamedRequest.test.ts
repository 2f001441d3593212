import assert from 'node:assert/strict';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { after, before, test } from 'node:test';
import { type BodyWriter, createStreamedRequests, type StreamedRequest } from './streamedRequest.ts';

type Answer = (request: IncomingMessage, response: ServerResponse) => void;
let answer: Answer = () => {};
const server = createServer((request, response) => answer(request, response));
let baseUrl = '';
before(async () => {
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
after(() => {
  server.closeAllConnections();
  server.close();
});

const refusedTokens: number[] = [];
const put = (write: BodyWriter, options: Partial<StreamedRequest> = {}) =>
  createStreamedRequests({
    baseUrl,
    notifyAuth: (_headers, status) => void refusedTokens.push(status),
  })('/a', { token: 'tok', headers: {}, ...options }, write);

/** A body without an end, and how much of it was read. */
function endless() {
  const read = { bytes: 0 };
  const source = new Readable({
    read(size) {
      read.bytes += size;
      this.push(Buffer.alloc(size));
    },
  });
  return { source, read };
}

test('a body goes out piece by piece, with the headers of all requests to Core', async () => {
  answer = async (request, response) => {
    const pieces: Buffer[] = [];
    for await (const piece of request) pieces.push(piece);
    const { authorization, 'x-vesk-client-contract': contract, 'content-length': length } = request.headers;
    response.end(JSON.stringify({ text: Buffer.concat(pieces).toString(), authorization, contract, length }));
  };
  const { status, data } = await put(body => pipeline(Readable.from([Buffer.from('ab'), Buffer.from('cd')]), body), {
    headers: { 'Content-Length': '4' },
  });
  const { contract, ...rest } = data as Record<string, unknown>;
  assert.equal(status, 200);
  assert.deepEqual(rest, { text: 'abcd', authorization: 'Bearer tok', length: '4' });
  assert.equal(typeof contract, 'string');
});

test('an answer that comes early ends the writing, and is read', async () => {
  answer = (_request, response) => void response.writeHead(401).end('{"code":"too_late"}');
  const { source, read } = endless();
  assert.deepEqual((await put(body => pipeline(source, body))).data, { code: 'too_late' });
  assert.equal(source.destroyed, true);
  assert.ok(read.bytes < 50_000_000);
  assert.equal(refusedTokens.at(-1), 401);
});

test('what ends a request without an answer', async () => {
  answer = () => {};
  const abort = new AbortController();
  const aborted = assert.rejects(
    put(body => pipeline(endless().source, body), { signal: abort.signal }),
    { message: 'cancelled' },
  );
  setImmediate(() => abort.abort(new Error('cancelled')));
  await aborted;
  const failing = () => Promise.reject(new Error('the file changed'));
  await assert.rejects(put(failing), { message: 'the file changed' });
  await assert.rejects(
    put(() => {}, { idleMs: 50 }),
    { code: 'silent' },
  );
  answer = request => void request.socket.destroy();
  await assert.rejects(
    put(() => {}),
    { code: 'ECONNRESET' },
  );
  answer = (_request, response) => void response.end('x'.repeat(11));
  await assert.rejects(
    put(() => {}, { maxAnswerBytes: 10 }),
    { code: 'answer_too_large' },
  );
});
