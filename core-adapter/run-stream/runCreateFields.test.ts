import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  canonicalAssistantRunUserText,
  normalizeAssistantRunIntent,
  normalizeAssistantRunIntentRoutine,
  normalizeAssistantRunIntentStrict,
  normalizeAssistantRunResumeRunId,
  normalizeAssistantRunSourceRefs,
  readAssistantRunIntentReceipt,
  readAssistantRunIntentReceiptDetail,
  readAssistantRunRoutineConfirmation,
} from './runCreateFields.ts';

const schedule = { kind: 'daily', hour: 8, workdays: true };
const userTemplate = `vit_${'a'.repeat(24)}`;
const token = `rtc_${'b'.repeat(24)}`;

test('the item of the wheel that a message came from', () => {
  const watch = { templateId: 'sys_watch', version: 1, action: 'watch' };
  const routine = { templateId: 'sys_routine', version: 2, action: 'routine', routine: { schedule } };
  const ask = { templateId: userTemplate, version: 1, action: 'ask_vesk' };
  for (const good of [watch, routine, ask])
    assert.deepEqual(normalizeAssistantRunIntentStrict(good), good, JSON.stringify(good));
  for (const bad of [
    { ...ask, templateId: 'sys_ask_vesk' },
    { ...ask, templateId: 'sys_watch' },
    { ...watch, version: 0 },
    { ...watch, action: 'dance' },
    { ...watch, routine: { schedule } },
    { ...routine, routine: { schedule, owner: 'me' } },
    null,
  ]) {
    assert.equal(normalizeAssistantRunIntentStrict(bad), null, JSON.stringify(bad));
  }
  const loose = { ...routine, routine: { schedule: {}, owner: 'me' } };
  assert.deepEqual(normalizeAssistantRunIntent(loose), loose);
});

test('the card of a routine is taken whole or not at all', () => {
  const card = {
    name: ' Morning ',
    schedule,
    target: { kind: 'continue', conversationId: 'c' },
    approvalActions: ['publish', 'purchase', 'publish'],
    approvalConfirmation: { token },
  };
  assert.deepEqual(normalizeAssistantRunIntentRoutine(card), {
    ...card,
    name: 'Morning',
    approvalActions: ['publish', 'purchase'],
  });
  const many = Object.fromEntries(Array.from({ length: 13 }, (_, at) => [`k${'x'.repeat(at)}`, 1]));
  for (const change of [
    { name: ' ' },
    { prompt: 'x'.repeat(1_501) },
    { schedule: {} },
    { schedule: many },
    { schedule: { _kind: 'daily' } },
    { schedule: { kind: ['daily'] } },
    { target: { kind: 'continue' } },
    { target: { kind: 'continue', conversationId: 'c', more: 1 } },
    { target: { kind: 'vesk_reply', more: 1 } },
    { approvalActions: Array(7).fill('publish') },
    { approvalActions: ['think'] },
    { approvalConfirmation: { token, more: 1 } },
  ]) {
    assert.equal(normalizeAssistantRunIntentRoutine({ ...card, ...change }), null, JSON.stringify(change));
  }
});

test('what Core answers about an item', () => {
  const memoryId = '0A1b2c3d-0000-1111-2222-333344445555';
  const sent = {
    templateId: 'sys_remember',
    version: 1,
    action: 'remember',
    source: 'robot',
    memoryId,
    routineId: 'x',
  };
  assert.deepEqual(readAssistantRunIntentReceipt({ intent: sent }), {
    templateId: 'sys_remember',
    version: 1,
    action: 'remember',
    source: 'system',
    memoryId,
    detail: sent,
  });
  assert.equal(readAssistantRunIntentReceipt({ intent: { ...sent, version: 0 } }), null);
  assert.deepEqual(
    readAssistantRunIntentReceiptDetail({
      rewrite: { text: 'x'.repeat(7_000), brief: 'none' },
      watchId: `vesk_resp_${'c'.repeat(31)}`,
      watchedConversationId: 'c',
      routineId: '',
    }),
    { rewrite: { text: 'x'.repeat(6_000), brief: null }, watchedConversationId: 'c' },
  );
  assert.deepEqual(readAssistantRunIntentReceiptDetail(null), {});

  const confirmation = {
    token,
    actions: ['think', 'publish'],
    routine: { name: 'n'.repeat(300), prompt: 'p' },
    ownerVeskId: 'v',
    target: { kind: 'new_session' },
  };
  const read = { ...confirmation, actions: ['publish'], routine: { name: 'n'.repeat(200), prompt: 'p' } };
  for (const payload of [
    { details: { confirmation } },
    { error: { code: 'vesk_routine_confirmation_required', details: { confirmation } } },
    { confirmation },
  ]) {
    assert.deepEqual(readAssistantRunRoutineConfirmation(payload), read, JSON.stringify(payload));
  }
  assert.equal(readAssistantRunRoutineConfirmation({ confirmation: { ...confirmation, actions: ['think'] } }), null);
});

test('what a message goes on from, and its text', () => {
  const message = { kind: 'message', conversationId: 'c', messageId: 'm' };
  const version = { kind: 'artifact_version', artifactId: 'a', artifactVersionId: 'v' };
  const refs = normalizeAssistantRunSourceRefs;
  assert.deepEqual(refs([message, { ...message, more: 1 }, version, { kind: 'file' }, null]), [message, version]);
  for (const none of [[], [{ ...message, messageId: 'a b' }], Array(9).fill(message), message])
    assert.equal(refs(none), null, JSON.stringify(none));
  assert.equal(normalizeAssistantRunResumeRunId('r'.repeat(160))?.length, 160);
  for (const bad of ['r'.repeat(161), '', 'a/b', 7])
    assert.equal(normalizeAssistantRunResumeRunId(bad), null, JSON.stringify(bad));
  assert.deepEqual([' \u3000Hi\u00a0\ufeff\n', '  ', 7].map(canonicalAssistantRunUserText), ['Hi', '', '']);
});
