import assert from 'node:assert/strict';
import test from 'node:test';
import { HASH, snapshotOf } from '../../core-adapter/artifacts/testing/snapshots.ts';
import { reduceAssistantRunState } from '../../core-adapter/run-stream/assistantRunReducer.ts';
import { createAssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import { TestClock } from '../../shared/testClock.ts';
import { createArtifactConditions } from './artifactConditions.ts';
import { createHeldConversations } from './heldConversations.ts';

const version = { artifactId: 'a1', artifactVersionId: 'v2' };
const at = '2026-03-01T08:00:00.000Z';
const mimeType = 'application/vnd.apple.pages';
const id = (prefix: string) => `${prefix}_${'1'.repeat(32)}`;
const bundle = (digit: string) => ({
  type: 'artifact_native_document.bundle.v1',
  bundleId: id('native_document_bundle'),
  jobId: `native_document_job_${digit.repeat(32)}`,
  lifecycle: 'queued',
  generation: 1,
  binding: { domain: 'assistant', conversationId: 'c1', runId: 'r1', artifactId: 'a1', sourceArtifactVersionId: 'v2' },
  source: { family: 'pages', mimeType, byteLength: 12, contentDigest: HASH, artifactContentDigest: HASH },
  converter: {
    profileId: 'iwork_native_v1',
    workerPlatform: 'darwin/arm64',
    nativeApplication: 'Pages',
    buildId: 'b',
  },
  preview: null,
  companion: null,
  failure: null,
  lastKnownGood: null,
  createdAt: at,
  updatedAt: at,
});

test('the preview of a document that only Core can convert is begun once, and another one never takes its place', async () => {
  const held = createHeldConversations({ send() {}, clock: new TestClock() });
  const conversation = held.of('c1');
  const snapshot = snapshotOf('v2', {
    preview: { capability: { runtime: 'none', canPreview: false }, currentAttempt: null },
  });
  const artifact = { ...snapshot, files: [{ ...snapshot.files[0], mimeType }] };
  const taken = { type: 'artifactSnapshotResponse', ...version, body: { ok: true, artifact } } as const;
  conversation.state = reduceAssistantRunState(createAssistantRunState('c1'), taken);

  const asked: string[] = [];
  const warned: string[] = [];
  let atCore: object | null = null;
  const conditions = createArtifactConditions({
    held,
    reduce: (one, action) => (one.state = reduceAssistantRunState(one.state!, action)),
    async askBff(path, { method = 'GET' }) {
      asked.push(`${method} ${path.split('/').at(-1)}`);
      if (method === 'POST') atCore = bundle('1');
      return atCore
        ? { ok: true, status: 200, data: { ok: true, bundle: atCore } }
        : { ok: false, status: 404, data: null };
    },
    userToken: () => 'token',
    log: { warn: line => void warned.push(line) },
  });
  const look = () => conditions.handleArtifactCondition('c1', version);
  const waits = {
    success: true,
    condition: { isRepairing: false, isBroken: false, notReady: 'converting', converted: null },
  };
  assert.deepEqual(await look(), waits);
  assert.deepEqual(await look(), waits);
  assert.deepEqual(asked, ['GET native-document', 'POST native-document', 'GET native-document']);
  atCore = bundle('2');
  assert.deepEqual([await look(), warned.length], [waits, 1]);
});
