import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import {
  ASSISTANT_RUN_STEP_WAIT_REASONS,
  ASSISTANT_RUN_WAITING_USER_CLEARED_RESOLUTIONS,
} from '../../../core-contracts/conversation-facts/truthfulProgress.ts';
import {
  type AssistantRunWaitingUser,
  readAssistantRunWaitingUserClearedPayload,
  readAssistantRunWaitingUserSnapshot,
  readWaitingUser,
  sameAssistantRunWaitingUser,
  waitingPhase,
} from './waitingUser.ts';

const since = '2026-01-01T00:00:00.000Z';
const attachment = (at: number) => `assistant_attachment_${String(at).padStart(32, '0')}`;
const none = { proposalId: null, path: null, stepKey: null, localizedDetail: null, attachmentIds: [] };
const [stepReason] = ASSISTANT_RUN_STEP_WAIT_REASONS;
const takeover = { reason: 'browser_takeover', since };
const handoff = { reason: 'desktop_handoff', since };
const consent = { reason: 'cloud_parse_consent', since, attachmentIds: [attachment(1)] };
const step = { reason: stepReason, since, stepKey: 's1' };

const cases: [name: string, value: object, expected: object | null][] = [
  ['a browser take-over', { ...takeover, attachmentIds: [], stepKey: null }, { ...none, ...takeover }],
  ['a take-over with a list that is null', { ...takeover, attachmentIds: null }, null],
  ['a take-over of a step', { ...takeover, stepKey: 's1' }, null],
  ['a take-over of a device task', { ...takeover, deviceTaskId: 'd1' }, null],
  ['an instant without milliseconds', { ...takeover, since: '2026-01-01T00:00:00Z' }, null],
  ['an instant that never was', { ...takeover, since: '2026-02-30T00:00:00.000Z' }, null],
  ['an unknown reason', { ...takeover, reason: 'constructor' }, null],
  ['a hand-over of a device task', { ...handoff, deviceTaskId: 'd1' }, { ...none, ...handoff, deviceTaskId: 'd1' }],
  ['a hand-over', handoff, { ...none, ...handoff, deviceTaskId: null }],
  ['a hand-over of something else', { ...handoff, deviceTaskId: 7 }, null],
  ['a consent asked for twice', { ...consent, attachmentIds: [attachment(1), attachment(1)] }, { ...none, ...consent }],
  ['a consent for 33 attachments', { ...consent, attachmentIds: Array(33).fill(attachment(1)) }, null],
  ['a consent with one bad attachment', { ...consent, attachmentIds: [attachment(1), 'x'] }, null],
  ['a consent for nothing', { ...consent, attachmentIds: [] }, null],
  ['a consent of a device task', { ...consent, deviceTaskId: 'd1' }, null],
  ['a consent ignores a path', { ...consent, path: 'a' }, { ...none, ...consent }],
  [
    'a step that waits',
    { ...step, proposalId: 'x', path: '.npmrc', localizedDetail: { zh: '等待', en: 'Waiting' } },
    { ...none, ...step, path: '.npmrc', localizedDetail: { zh: '等待', en: 'Waiting' } },
  ],
  ['a path out of the project', { ...step, path: '../.npmrc' }, { ...none, ...step }],
  ['a step wait without its step', { ...step, stepKey: null }, null],
];
for (const [name, value, expected] of cases) {
  test(name, () => {
    assert.deepEqual(readWaitingUser(value), expected);
    // What a run's state keeps is read again by the window.
    if (expected) assert.deepEqual(readAssistantRunWaitingUserSnapshot(expected), expected);
  });
}

test('the end of a wait carries the phase of the wait', () => {
  const [resolution] = ASSISTANT_RUN_WAITING_USER_CLEARED_RESOLUTIONS;
  const cleared = { ...step, stepId: ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID, resolution };
  const phase = waitingPhase(readWaitingUser(step)!);
  const read = readAssistantRunWaitingUserClearedPayload;
  assert.deepEqual(read({ ...cleared, phase }), { ...none, ...step, resolution });
  assert.equal(read({ ...cleared, phase: waitingPhase(readWaitingUser(takeover)!) }), null);
  assert.equal(read({ ...cleared, phase, resolution: 'forgotten' }), null);
});

test('two waits are the same by value', () => {
  const wait = { ...none, ...consent, attachmentIds: [attachment(1), attachment(2)] } as AssistantRunWaitingUser;
  const words = { zh: '等', en: 'Wait' };
  const same = sameAssistantRunWaitingUser;
  assert.equal(same({ ...wait, localizedDetail: { ...words } }, { ...wait, localizedDetail: { ...words } }), true);
  assert.equal(same(wait, { ...wait, deviceTaskId: null }), true);
  assert.equal(same(wait, { ...wait, attachmentIds: wait.attachmentIds.toReversed() }), false);
  assert.equal(same(wait, { ...wait, localizedDetail: words }), false);
  assert.deepEqual([same(null, null), same(wait, null), same(null, wait)], [true, false, false]);
});
