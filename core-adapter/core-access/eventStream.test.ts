import assert from 'node:assert/strict';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { settle, TestClock } from '../../shared/testClock.ts';
import { EVENT_STREAM_MESSAGE_LIMIT, type EventStreamEnd, readEventStream } from './eventStream.ts';

const STREAM = { 'content-type': 'text/event-stream; charset=utf-8' };

/** Follows what a real server on loopback answers. */
async function follow(serve: (answer: ServerResponse, path: string) => void | Promise<void>) {
  const asked: string[] = [];
  const server = createServer((request, answer) => {
    asked.push(`${request.url} ${request.headers.accept} ${request.headers.authorization}`);
    void serve(answer, request.url ?? '');
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const heard: string[] = [];
  try {
    const end = await readEventStream({
      url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/stream`,
      headers: { Authorization: 'Bearer t' },
      onMessage: data => heard.push(data),
    });
    return { end, heard, asked };
  } finally {
    server.closeAllConnections();
    server.close();
  }
}

test('messages arrive whole however their bytes are cut', async () => {
  const bytes = Buffer.from(
    ': hello\r\n\r\nid: 1\ndata: {"text":"größe 😀"}\r\n\r\nevent: x\ndata: a\ndata: b\n\ndata: {"cut":',
  );
  const { end, heard, asked } = await follow(async answer => {
    answer.writeHead(200, STREAM);
    for (const byte of bytes) {
      answer.write(Buffer.of(byte));
      await new Promise(resolve => setImmediate(resolve));
    }
    answer.destroy();
  });
  assert.deepEqual(heard, ['{"text":"größe 😀"}', 'a\nb']);
  assert.deepEqual(end, { end: 'dropped', why: 'closed' });
  assert.deepEqual(asked, ['/stream text/event-stream Bearer t']);
});

test('answers that are no stream', async () => {
  const refusal = { ok: false, error: { code: 'rate_limited' } };
  const cases: [number, Record<string, string>, string, EventStreamEnd][] = [
    [
      429,
      { 'retry-after': '7' },
      JSON.stringify(refusal),
      { end: 'refused', status: 429, body: refusal, retryAfterMs: 7_000, retryAfter: '7' },
    ],
    [
      429,
      { 'retry-after': 'soon' },
      '<html>busy',
      { end: 'refused', status: 429, body: null, retryAfterMs: null, retryAfter: 'soon' },
    ],
    [404, {}, '', { end: 'refused', status: 404, body: null, retryAfterMs: null, retryAfter: null }],
    [200, { 'content-type': 'text/html' }, '<html>data: x\n\n', { end: 'dropped', why: 'not_a_stream' }],
    [200, STREAM, 'garbage\n\n\0\n<html>\ndata:', { end: 'dropped', why: 'closed' }],
  ];
  for (const [status, headers, body, expected] of cases) {
    const { end, heard } = await follow(answer => void answer.writeHead(status, headers).end(body));
    assert.deepEqual(end, expected);
    assert.deepEqual(heard, []);
  }
});

test('a redirect is not followed, so the token stays with Core', async () => {
  const { end, asked } = await follow((answer, path) => {
    if (path === '/stream') answer.writeHead(302, { location: '/elsewhere' }).end();
    else answer.writeHead(200, STREAM).end('data: x\n\n');
  });
  assert.deepEqual(end, { end: 'dropped', why: 'unreachable' });
  assert.equal(asked.length, 1);
});

/** A line that a test feeds by hand. */
function line(options: { signal?: AbortSignal; onMessage?: (data: string) => void } = {}) {
  const clock = new TestClock();
  const heard: string[] = [];
  let feed!: ReadableStreamDefaultController<Uint8Array>;
  const body = new ReadableStream<Uint8Array>({ start: controller => void (feed = controller) });
  const end = readEventStream({
    url: 'https://core.test/stream',
    clock,
    fetch: async () => new Response(body, { headers: STREAM }),
    onMessage: data => heard.push(data),
    ...options,
  });
  return { clock, heard, end, write: (text: string) => feed.enqueue(new TextEncoder().encode(text)) };
}

test('a line that falls silent is given up, a comment keeps it', async () => {
  const { clock, heard, end, write } = line();
  write('data: 1\n\n');
  await clock.advance(59_999);
  write(':\n\n');
  await clock.advance(59_999);
  write('data: 2\n\ndata: 3\n');
  await clock.advance(60_000);
  assert.deepEqual(await end, { end: 'dropped', why: 'silent' });
  assert.deepEqual(heard, ['1', '2']);
  assert.equal(clock.waiting, 0);
});

test('an answer that never comes is given up too, sooner than a line that was open', async () => {
  const clock = new TestClock();
  const end = readEventStream({
    url: 'https://core.test/stream',
    clock,
    fetch: () => new Promise(() => {}),
    onMessage: () => {},
    patience: { openMs: 10_000, silenceMs: 35_000 },
  });
  await clock.advance(10_000);
  assert.deepEqual(await end, { end: 'dropped', why: 'silent' });
});

test('an abort ends it in the middle of a piece', async () => {
  const stop = new AbortController();
  const heard: string[] = [];
  const one = line({
    signal: stop.signal,
    onMessage: data => {
      heard.push(data);
      stop.abort();
    },
  });
  one.write('data: 1\n\ndata: 2\n\n');
  assert.deepEqual(await one.end, { end: 'aborted' });
  assert.deepEqual(heard, ['1']);
  assert.equal(one.clock.waiting, 0);
  assert.deepEqual(await line({ signal: stop.signal }).end, { end: 'aborted' });
});

test('what the listener throws comes out', async () => {
  const failure = new Error('contract');
  const { clock, end, write } = line({
    onMessage: () => {
      throw failure;
    },
  });
  write('data: 1\n\n');
  await assert.rejects(end, failure);
  await settle();
  assert.equal(clock.waiting, 0);
});

test('a message without end does not fill the memory', async () => {
  const { heard, end, write } = line();
  write('data: ok\n\ndata: ');
  const piece = 'x'.repeat(1024 * 1024);
  for (let sent = 0; sent <= EVENT_STREAM_MESSAGE_LIMIT; sent += piece.length) write(piece);
  assert.deepEqual(await end, { end: 'dropped', why: 'message_too_long' });
  assert.deepEqual(heard, ['ok']);
});
