import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { BodyError, boundedBody, boundedPieces, boundedText } from './boundedBody.ts';
import { settle, TestClock } from './testClock.ts';

/** An answer whose pieces come one after the other; with `open` the last one is followed by nothing. */
function answer(pieces: string[], { headers = {}, open = false } = {}) {
  const ended = { was: false };
  const left = [...pieces];
  const body = new ReadableStream<Uint8Array>(
    {
      pull(to) {
        const next = left.shift();
        if (next !== undefined) to.enqueue(new TextEncoder().encode(next));
        else if (!open) to.close();
        else return new Promise(() => {});
      },
      cancel: () => void (ended.was = true),
    },
    { highWaterMark: 0 },
  );
  return { response: new Response(body, { headers }), ended, left };
}

test('a body is taken whole up to its bound, and refused beyond it', async () => {
  const digest = createHash('sha256');
  assert.equal(await boundedText(answer(['\uFEFF你', '好']).response, { max: 9, digest }), '你好');
  assert.equal(digest.digest('hex'), createHash('sha256').update('\uFEFF你好').digest('hex'));
  assert.equal((await boundedBody(new Response(null), { max: 0 })).length, 0);

  const long = answer(['abc', 'def', 'ghi']);
  await assert.rejects(boundedBody(long.response, { max: 5 }), { code: 'body_too_large' });
  assert.deepEqual([long.ended.was, long.left], [true, ['ghi']]);

  const declared = answer(['abc'], { headers: { 'content-length': '6' } });
  await assert.rejects(boundedBody(declared.response, { max: 5 }), { code: 'body_too_large' });
  assert.deepEqual([declared.ended.was, declared.left], [true, ['abc']]);
});

test('a body that falls silent ends, one that is slow does not', async () => {
  const clock = new TestClock();
  const { response, ended } = answer(['a', 'b'], { open: true });
  const refused = assert.rejects(boundedBody(response, { max: 5, idleMs: 1000, clock }), BodyError);
  await settle();
  await clock.advance(1000);
  await refused;
  assert.equal(ended.was, true);
  assert.equal(clock.waiting, 0);
});

test('who stops reading ends the transfer', async () => {
  const { response, ended } = answer(['a', 'b'], { open: true });
  for await (const _ of boundedPieces(response, { max: 5 })) break;
  assert.equal(ended.was, true);
});
