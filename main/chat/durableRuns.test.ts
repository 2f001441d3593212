import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runGatewayRoutes, runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { normalizeDesktopCloudArtifact } from './cloudArtifact.ts';
import { createDurableRunIpcHandlers, type DurableJsonResult, type DurableRunOptions } from './durableRuns.ts';
import { startTestChat } from './testing/testChat.ts';

const held = { r1: 41 } as Record<string, number>;

/** Handlers whose requests are answered with `result`, and what they did. */
function handlersWith(result: Partial<DurableJsonResult>, options: Partial<DurableRunOptions> = {}) {
  const did: unknown[] = [];
  const handlers = createDurableRunIpcHandlers({
    captureAuthority: () => ({ token: 't', lifetime: 1, productBinding: null }),
    async fetchAssistantJson(_token, path, request) {
      did.push([path, request?.body ?? request?.headers]);
      return { success: true, status: 200, payload: {}, ...result };
    },
    findSessionIdForRun: runId => (held[runId] ? 'c' : null),
    reconnectAfterSeqForRun: runId => held[runId] ?? null,
    reduceRunFacts: (sessionId, { type }) => did.push([sessionId, type]),
    reduceCancelResponse: (sessionId, runId) => did.push([sessionId, runId]),
    ...options,
  });
  return { did, ...handlers };
}

test('a run that is held takes in what is read of it', async () => {
  const { did, getRun } = handlersWith({ payload: { ok: true, run: { runId: 'r1' } } });
  assert.deepEqual(await getRun(' r1 '), { success: true, run: { runId: 'r1' } });
  assert.deepEqual(await getRun('r2'), { success: true, run: { runId: 'r1' } });
  const headers = { 'X-Vesk-Thinking-Summary': 'v1' };
  assert.deepEqual(did, [
    ['/api/chat/runs/r1', headers],
    ['c', 'runResponse'],
    ['/api/chat/runs/r2', headers],
  ]);
});

test('an answer for an earlier sign-in is dropped unread, and so is its failure', async () => {
  const stale = { success: false, error: 'Authentication changed. Retry in the current session.' };
  for (const fetchAssistantJson of [undefined, () => Promise.reject(new Error('lost'))]) {
    for (const now of [null, { token: 'u' }, { lifetime: 2 }, { productBinding: 'x' }]) {
      const before = { token: 't', lifetime: 1, productBinding: null };
      const captured = [before, now && { ...before, ...now }];
      const { did, getRun } = handlersWith(
        {},
        { captureAuthority: () => captured.shift() ?? null, ...(fetchAssistantJson && { fetchAssistantJson }) },
      );
      assert.deepEqual(await getRun('r1'), stale);
      assert.ok(!JSON.stringify(did).includes('runResponse'));
    }
  }
});

for (const [name, runId, paging, afterSeq] of [
  ['the place that is asked for', 'r1', { afterSeq: 0, cursor: 7 }, 0],
  ['the cursor', 'r1', { cursor: '7' }, 7],
  ['the held run for an empty cursor', 'r1', { cursor: 0 }, 41],
  ['the beginning', 'r2', {}, 0],
] as const) {
  test(`events are read from ${name}`, async () => {
    const { did, listEvents } = handlersWith({ payload: { events: 'none', run: {} } });
    const { events, ...answer } = await listEvents(runId, paging);
    assert.deepEqual([events, answer.cursor], [[], afterSeq]);
    assert.equal((did[0] as string[])[0], `/api/chat/runs/${runId}/events?afterSeq=${afterSeq}`);
  });
}

test('refusals have their words, and only a read says how long to wait', async () => {
  const refused = handlersWith({ success: false, status: 429, error: 'Slow down.', retryAfterMs: 7_000 });
  const error = 'Slow down.';
  assert.deepEqual(await refused.getRun('r1'), { success: false, error, status: 429, retryAfterMs: 7_000 });
  assert.deepEqual(await refused.listEvents('r1', {}), { success: false, error, events: [] });
  assert.deepEqual(await refused.cancelRun('r1'), { success: false, error });
  assert.deepEqual(await refused.getRun(' '), { success: false, error: 'runId is required.' });
  const out = handlersWith({}, { captureAuthority: () => null });
  assert.deepEqual(await out.cancelRun('r1'), {
    success: false,
    error: 'Sign in before cancelling a durable run.',
  });
});

test('a run is read, stopped and begun by its id, as Core has it', async t => {
  const { core, chat, handlers, heard, on, told } = await startTestChat(t);
  core.runs.pace(0);
  assert.deepEqual(await handlers['run:create'](null, ' ', { userText: 'x' }), {
    success: false,
    error: 'sessionId is required.',
  });
  const { runId = '' } = await handlers['run:create'](null, 'c', { userText: 'Hello', clientMessageId: 'm' });
  assert.equal(((await handlers['run:get'](null, runId)).run as { clientMessageId: string }).clientMessageId, 'm');
  const page = await handlers['run:listEvents'](null, runId, { afterSeq: 0 });
  assert.deepEqual([page.success, page.events.length, page.cursor], [true, 1, 1]);

  core.steer(runRoutes.get, { status: 429, headers: { 'Retry-After': '7' }, body: {}, times: 1 });
  const { status, retryAfterMs } = await handlers['run:get'](null, runId);
  assert.deepEqual([status, retryAfterMs], [429, 7_000]);
  // The path rests by then, and says so without asking Core.
  assert.ok(((await handlers['run:get'](null, runId)).retryAfterMs ?? 0) > 5_000);

  assert.equal((await handlers['run:cancel'](null, runId, null)).success, true);
  assert.equal((await heard('runtime:run', ({ run }) => !run.pending)).run.status, 'cancelled');
  assert.equal(JSON.parse(core.requests(runRoutes.cancel)[0]!.text).reason, 'user_cancelled');
  assert.equal(chat.held.find('c')?.state?.runs.get(runId)?.status, 'cancelled');
  // A page that was loaded anew asks for what is held here already.
  await handlers['run:listEvents'](null, runId, { afterSeq: 0 });
  await handlers['conversation:loadMessages'](null, 'c');
  told.length = 0;
  const { events } = await handlers['run:listEvents'](null, runId, { afterSeq: 0 });
  assert.deepEqual([events.length > 1, on('runtime:run').at(-1)?.run.events.length], [true, events.length]);

  const artifacts = [{ manifest: { artifact_id: 'a1' }, conversationId: 'c' }, { title: 'nameless' }];
  core.steer(runGatewayRoutes.artifacts, { body: { artifacts }, times: 1 });
  const listed = await handlers['run:listArtifacts'](null, runId);
  assert.deepEqual(
    listed.artifacts.map(({ id, sessionId }) => [id, sessionId]),
    [['a1', 'c']],
  );
});

const now = 1_000;
for (const [name, entry, expected] of [
  [
    'a page in a folder',
    { manifest: { artifact_id: 'a', files: [{ path: 'site/index.html' }] } },
    {
      kind: 'html',
      relativePath: 'site/index.html',
      entrypoint: 'site/index.html',
      title: 'site/index.html',
      activePreviewPath: 'site/index.html',
      fileName: 'index.html',
      version: 1,
      size: 0,
      createdAt: now,
    },
  ],
  [
    'a page with the type of an image',
    { id: 'a', mimeType: 'image/png', path: 'x.HTML', title: 'T' },
    { kind: 'html', title: 'T' },
  ],
  [
    'the preview of a document',
    {
      id: 'a',
      kind: 'document',
      path: 'a.docx',
      currentVersion: 0,
      version: '3',
      downloadUrl: 'https://d',
      metadata: { convertedPreview: { preview_entrypoint: 'a.pdf' } },
      files: [
        { path: 'a.docx', size: 9, mimeType: 'application/msword' },
        { path: 'a.pdf', mimeType: 'application/pdf' },
      ],
    },
    {
      kind: 'file',
      cloudKind: 'document',
      relativePath: 'a.pdf',
      mimeType: 'application/pdf',
      size: 9,
      version: 3,
      fileUrl: 'https://d',
      absolutePath: 'https://d',
      entrypoint: 'a.docx',
    },
  ],
  ['an image by its name', { id: 7, path: 'a/b.WEBP', created_at: 'soon' }, { id: '7', kind: 'image', updatedAt: now }],
] as const) {
  test(`an artifact: ${name}`, () => {
    const read = normalizeDesktopCloudArtifact(entry, 'c', now) as unknown as Record<string, unknown>;
    assert.deepEqual(Object.fromEntries(Object.keys(expected).map(key => [key, read[key]])), expected);
  });
}
