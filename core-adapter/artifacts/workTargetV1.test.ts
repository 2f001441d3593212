import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  initialPreviewVersionState,
  type PreviewVersionEvent,
  previewVersionBehind,
  previewVersionWorkTarget,
  readPreviewVersionState,
  reducePreviewVersionState,
} from './previewVersionState.ts';
import {
  actionResultStateRank,
  readActionResultEnvelope,
  readActionResultState,
  readWorkTargetRef,
} from './workTargetV1.ts';

const artifact = { kind: 'artifact', artifactId: 'a', savedVersionId: 'v' };
const browser = { kind: 'browser', plane: 'desktop_in_app' };

test('a target needs its ids, and loses what this build does not know', () => {
  const runtime = { kind: 'runtime', projectId: 'p', runtimeBindingId: 'b', previewSessionId: 's' };
  const file = { kind: 'file', path: '/tmp/ü', scope: 'device' };
  const watched = { viewMode: 'compact', capabilities: ['view', 'edit'] };
  const table: [object, object | null][] = [
    ...[artifact, runtime, browser, file].map((one): [object, object] => [{ ...one, later: 1 }, one]),
    [
      { ...file, ...watched, capabilities: ['view', 'fly', 'edit', 'view'] },
      { ...file, ...watched },
    ],
    [{ ...file, viewMode: 'huge', capabilities: 'view' }, file],
    [
      { ...file, capabilities: ['fly'] },
      { ...file, capabilities: [] },
    ],
    [
      { ...artifact, runningVersionId: null },
      { ...artifact, runningVersionId: null },
    ],
    [{ ...artifact, runningVersionId: 7, projectId: 'a b' }, artifact],
    [{ ...browser, url: 'x'.repeat(2_049), documentEpoch: -1 }, browser],
    [{ ...browser, plane: 'moon' }, null],
    [{ kind: 'artifact', artifactId: 'a' }, null],
    [{ kind: 'constructor' }, null],
  ];
  for (const [sent, read] of table) assert.deepEqual(readWorkTargetRef(sent), read, JSON.stringify(sent));
});

test('an action never got further than Core says', () => {
  const ranks = ['verified', 'queued', 'failed', 'refused', 'won'].map(state =>
    actionResultStateRank(readActionResultState(state)),
  );
  assert.deepEqual(ranks, [5, 1, 0, 0, 0]);
  assert.equal(readActionResultState('won'), 'result_pending');
  assert.equal(readActionResultEnvelope({ state: 'verified' }), undefined);
  const bare = { requestedTarget: null, actualTarget: null, executionSite: null, state: 'result_pending' };
  const sent = { intent: 'open', state: 'won', commandId: 'a b', executionSite: 'moon', observedAt: 'soon' };
  assert.deepEqual(readActionResultEnvelope(sent), { intent: 'open', ...bare, observedAtMs: null });
  const whole = { intent: 'open', actualTarget: artifact, executionSite: 'runner', commandId: 'c', reason: 'late' };
  const at = '2026-03-01T08:00:00+01:00';
  assert.deepEqual(readActionResultEnvelope({ ...whole, state: 'opened', observedAt: at }), {
    ...bare,
    ...whole,
    state: 'opened',
    observedAtMs: Date.UTC(2026, 2, 1, 7),
  });
});

test('a preview keeps running while a newer version comes up', () => {
  const first = initialPreviewVersionState('A');
  const steps: [PreviewVersionEvent['type'], string, (string | null)[]][] = [
    ['ready', 'A', ['A', 'A', 'ready', 'A']],
    ['saved', 'B', ['B', 'A', 'preparing', 'A']],
    ['failed', 'B', ['B', 'A', 'failed', 'A']],
    ['ready', 'C', ['B', 'C', 'failed', 'C']],
    ['ready', 'B', ['B', 'B', 'ready', 'B']],
    ['saved', 'C', ['C', 'B', 'preparing', 'B']],
    ['failed', 'B', ['C', null, 'preparing', 'B']],
    ['ready', 'D', ['C', 'D', 'preparing', 'D']],
    ['saved', 'D', ['D', 'D', 'ready', 'D']],
  ];
  let state = first;
  for (const [type, versionId, [saved, running, word, lastGood]] of steps) {
    state = reducePreviewVersionState(state, { type, versionId });
    const { savedVersionId, runningVersionId, state: now, lastGoodVersionId } = state;
    assert.deepEqual([savedVersionId, runningVersionId, now, lastGoodVersionId], [saved, running, word, lastGood]);
    assert.equal(reducePreviewVersionState(state, { type, versionId }), state, `${type} ${versionId} again`);
    assert.equal(previewVersionBehind(state), running !== null && running !== saved);
  }
  assert.equal(reducePreviewVersionState(state, { type: 'ready', versionId: '' }), state);
  assert.equal(previewVersionBehind(null), false);

  const target = previewVersionWorkTarget({ artifactId: 'a', version: first, viewMode: 'compact' });
  assert.deepEqual(target, { ...artifact, savedVersionId: 'A', runningVersionId: null, viewMode: 'compact' });
  assert.deepEqual(readPreviewVersionState({ ...first, runningVersionId: 7 }), first);
  assert.equal(readPreviewVersionState({ ...first, state: 'odd' }), null);
});
