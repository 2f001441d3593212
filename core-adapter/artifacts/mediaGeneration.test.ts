import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMediaGenerationClient, parseMediaVideoJobResponse } from './mediaGeneration.ts';

const at = '2026-07-01T00:00:00Z';
const job = {
  jobId: 'v1',
  conversationId: 'c1',
  runId: 'r1',
  modelId: null,
  state: 'running',
  progress: 0.5,
  artifactId: null,
  failureCode: null,
  latestEventSeq: 2,
  createdAt: at,
  updatedAt: at,
};

test('a video is asked for once, and followed from the last event', async () => {
  const asked: unknown[][] = [];
  const page = { jobId: 'v1', events: [{ seq: 3, state: 'succeeded', progress: 1, createdAt: at }], latestEventSeq: 3 };
  const client = createMediaGenerationClient(async (...request) => {
    asked.push(request);
    return request[0].includes('events') ? { ok: true, page } : { ok: true, job };
  }, '/media/');
  const wanted = { conversationId: 'c1', runId: 'r1', prompt: 'Waves.' };
  assert.deepEqual(await client.createVideoJob(wanted, 'key'), job);
  assert.deepEqual(await client.getVideoJob('v/1'), job);
  assert.deepEqual(await client.events('v1', 2), page);
  assert.deepEqual(asked, [
    ['/media/video-jobs', { method: 'POST', body: wanted, idempotencyKey: 'key' }],
    ['/media/video-jobs/v%2F1', { method: 'GET' }],
    ['/media/video-jobs/v1/events?afterSeq=2', { method: 'GET' }],
  ]);
  await assert.rejects(client.createVideoJob({ ...wanted, prompt: '' }, 'key'), /prompt/);
  for (const key of ['', 'k'.repeat(257)])
    await assert.rejects(client.createVideoJob(wanted, key), /idempotency key/, key);
  for (const cursor of [-1, 1.5])
    await assert.rejects(client.events('v1', cursor), /cursor is invalid/, JSON.stringify(cursor));
  assert.equal(asked.length, 3);
});

test('a job’s answer holds the job, and perhaps that it is an old one', () => {
  assert.deepEqual(parseMediaVideoJobResponse({ ok: true, job, replayed: false }), job);
  for (const answer of [
    null,
    { ok: true, job, replayed: 'yes' },
    { ok: true, job, more: 1 },
    { ok: 1, job },
    { ok: true },
  ]) {
    assert.throws(() => parseMediaVideoJobResponse(answer), /^Error: Core media-generation/, JSON.stringify(answer));
  }
});
