import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  ASSISTANT_RUN_PROJECT_UPDATE_NEXT_ACTIONS,
  PROJECT_UPDATE_LIMITS,
} from '../../core-contracts/run-step-facts/projectUpdate.ts';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';
import {
  latestAssistantRunProjectUpdate,
  parseAssistantRunProjectUpdateEvent,
  parseProjectUpdateApplyResponse,
  readAssistantRunProjectUpdatePayload,
} from './projectUpdateFacts.ts';

const hex = 'a'.repeat(32);
const commandId = `command_${hex}`;
const sourceRef = { artifactId: 'a', artifactVersionId: 'v', versionNumber: null };
const update = {
  stepId: 'project.update.applied',
  phase: 'project_update',
  projectId: `workspace_project_${hex}`,
  sourceRef,
} as const;
const file = { path: 'src/a.ts', op: 'write', outcome: 'written', byteLength: null };
const revisions = { previousRevision: null, revision: null, currentRevision: null };

test('an update keeps each key that reads, and no others', () => {
  const codes = (count: number) => Array(count).fill(ASSISTANT_RUN_PROJECT_UPDATE_NEXT_ACTIONS[0]);
  const cases: [object, object][] = [
    [{ newer: 1, order: 1_001, status: 'not a code', movableToRoot: 'yes' }, {}],
    [
      { targetDir: '', placement: null },
      { targetDir: '', placement: null },
    ],
    [{ targetDir: 'a/../b', placement: 'moon' }, {}],
    [
      { files: [file, { ...file, byteLength: undefined }, { ...file, revision: 'r1' }] },
      { files: [{ ...file, ...revisions }] },
    ],
    [{ files: Array(PROJECT_UPDATE_LIMITS.files + 1).fill(file) }, {}],
    [{ changeIds: ['c1', 'c 2'] }, {}],
    [{ nextActions: codes(9) }, {}],
    [{ nextActions: [...codes(7), 'not a code'] }, { nextActions: codes(7) }],
    [{ localizedTitle: { zh: '一', en: 'one', fr: 'un' } }, { localizedTitle: { zh: '一', en: 'one' } }],
    [{ counts: { written: 1 } }, {}],
    [
      { commandId, undoRunId: null },
      { commandId, undoRunId: null },
    ],
  ];
  for (const [sent, kept] of cases) {
    assert.deepEqual(
      readAssistantRunProjectUpdatePayload({ ...update, ...sent }),
      { ...update, ...kept },
      JSON.stringify(sent),
    );
  }
  for (const wrong of [{ phase: 'project_edit' }, { projectId: 'p' }, { sourceRef: { artifactId: 'a' } }]) {
    assert.equal(readAssistantRunProjectUpdatePayload({ ...update, ...wrong }), null, JSON.stringify(wrong));
  }
  assert.deepEqual(parseAssistantRunProjectUpdateEvent(stepEvent({ ...update, newer: 1 })), stepEvent(update));
  assert.equal(parseAssistantRunProjectUpdateEvent(stepEvent(update, { newer: 1 })), null);
});

test('the list decides which update of a version is the latest', () => {
  const event = (seq: number, facts: object) => stepEvent({ ...update, ...facts }, { seq });
  const events = [
    event(9, { order: 1 }),
    event(3, { order: 2 }),
    event(10, { order: 3, sourceRef: { ...sourceRef, artifactVersionId: 'w' } }),
    event(11, { phase: 'agent' }),
  ];
  assert.equal(latestAssistantRunProjectUpdate(events, sourceRef)?.order, 2);
  assert.equal(latestAssistantRunProjectUpdate(events, { ...sourceRef, artifactId: 'b' }), null);
  assert.equal(latestAssistantRunProjectUpdate(undefined, sourceRef), null);
});

test('Core’s answer to writing a version again', () => {
  const cases: [unknown, object | null][] = [
    [
      { ok: true, state: 'pending', commandId },
      { state: 'pending', commandId },
    ],
    [{ ok: true, state: 'pending' }, null],
    [
      { ok: true, state: 'done', update: { ...update, newer: 1 } },
      { state: 'done', update },
    ],
    [{ ok: true, state: 'done', update: {} }, null],
    [{ ok: false, state: 'pending', commandId }, null],
    [{ ok: true, state: 'lost' }, null],
  ];
  for (const [answer, read] of cases)
    assert.deepEqual(parseProjectUpdateApplyResponse(answer), read, JSON.stringify(answer));
});
