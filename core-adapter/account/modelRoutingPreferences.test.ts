import assert from 'node:assert/strict';
import { test } from 'node:test';
import { modelRoutes } from '../../core-contracts/account/routes.ts';
import type { Method } from '../../core-contracts/routes.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import {
  delegationLayer,
  modelRoutingPreferenceBffRequest,
  readDelegationSettings,
  readModelRoutingConversationPreference,
  readModelRoutingModelPreference,
  readModelRoutingPreferences,
} from './modelRoutingPreferences.ts';

const at = '/api/model-routing';
const model = { modelId: 'maker/model' };
test('what the window asks becomes a request that Core takes, or none', () => {
  const cases: [object, [path: string, body?: object] | null][] = [
    [{ method: 'GET', scope: 'all', body: 1 }, [`${at}/preferences`]],
    [{ method: 'PUT', scope: 'all', body: model }, null],
    [{ method: 'GET', scope: 'new_chat_default' }, null],
    [{ method: 'DELETE', scope: 'new_chat_default' }, [`${at}/preferences/new-chat-default`]],
    [
      { method: 'PUT', scope: 'new_chat_default', body: { ...model, freeAuto: true, effortTier: 'deep', more: 1 } },
      [`${at}/preferences/new-chat-default`, { ...model, freeAuto: true, effortTier: 'deep' }],
    ],
    [
      { method: 'GET', scope: 'conversation', conversationId: 'c:1', body: {} },
      [`${at}/preferences/conversations/c%3A1`],
    ],
    [
      { method: 'PUT', scope: 'conversation', conversationId: 'c1', body: { ...model, freeAuto: 1, effortTier: 7 } },
      [`${at}/preferences/conversations/c1`, model],
    ],
    [{ method: 'PUT', scope: 'conversation', conversationId: 'c1', body: { ...model, effortTier: 'x' } }, null],
    [{ method: 'PUT', scope: 'conversation', conversationId: 'c1' }, null],
    [{ method: 'GET', scope: 'conversation' }, null],
    [{ method: 'GET', scope: 'conversation', conversationId: '..' }, null],
    [{ method: 'GET', scope: 'subtask', body: null }, [`${at}/delegation`]],
    [{ method: 'GET', scope: 'subtask', body: {} }, null],
    [{ method: 'DELETE', scope: 'subtask' }, null],
    [{ method: 'DELETE', scope: 'subtask', conversationId: 'c1' }, [`${at}/delegation/conversations/c1`]],
    [{ method: 'GET', scope: 'subtask', conversationId: null }, null],
    [{ method: 'GET', scope: 'subtask', conversationId: `${'c'.repeat(511)}é` }, null],
    [{ method: 'PUT', scope: 'subtask', body: { subtaskModel: null } }, [`${at}/delegation`, { subtaskModel: null }]],
    [{ method: 'PUT', scope: 'subtask', body: { expectedRevision: 1 } }, null],
    [{ method: 'PUT', scope: 'subtask', body: { subtaskEffort: 'huge' } }, null],
    [{ method: 'PUT', scope: 'subtask', body: { subtaskEffort: 'low', more: 1 } }, null],
    [{ method: 'PATCH', scope: 'all' }, null],
    [{ method: 'GET', scope: 'constructor' }, null],
  ];
  for (const [request, expected] of cases) {
    const [path, body] = expected ?? [];
    const { method } = request as { method: string };
    const built = expected && { method, path, ...(body && { body }) };
    assert.deepEqual(modelRoutingPreferenceBffRequest(request), built, JSON.stringify(request));
  }
  assert.equal(modelRoutingPreferenceBffRequest(null), null);
});

test('a preference reads whole or not at all', () => {
  const preference = {
    ...model,
    revision: 1,
    updatedAt: '2026-07-01T00:00:00Z',
    available: true,
    unavailableReason: null,
  };
  assert.deepEqual(readModelRoutingModelPreference(preference), { ...preference, freeAuto: false, effortTier: null });
  for (const changes of [
    { freeAuto: false },
    { effortTier: null },
    { revision: 0 },
    { updatedAt: 'some day' },
    { unavailableReason: 'model_removed' },
    { available: false },
    { more: 1 },
  ]) {
    assert.equal(readModelRoutingModelPreference({ ...preference, ...changes }), null, JSON.stringify(changes));
  }
  const layer = { subtaskModel: null, subtaskEffort: null, revision: 0, modelAvailable: true };
  assert.deepEqual(delegationLayer(layer), layer);
  assert.equal(delegationLayer({ ...layer, subtaskModel: undefined }), null);
});

test('preferences are kept at the local Core, and read back', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const ask = async (method: Method, scope: string, more: object = {}) => {
    const call = modelRoutingPreferenceBffRequest({ method, scope, ...more })!;
    return (await desktop.ask(modelRoutes.preferences, call.path, { method, body: call.body })).body;
  };
  const body = { modelId: 'openai/gpt-6-luna', effortTier: 'deep' };
  assert.deepEqual(readModelRoutingPreferences(await ask('GET', 'all'))?.newChatDefault, null);
  assert.equal(
    readModelRoutingPreferences(await ask('PUT', 'new_chat_default', { body }))?.newChatDefault?.effortTier,
    'deep',
  );
  const inChat = { conversationId: 'c1' };
  await ask('PUT', 'conversation', { ...inChat, body });
  const answer = await ask('GET', 'conversation', inChat);
  assert.equal(readModelRoutingConversationPreference(answer, 'c1')?.preference?.modelId, body.modelId);
  assert.equal(readModelRoutingConversationPreference(answer, 'c2'), null);

  await ask('PUT', 'subtask', { body: { subtaskEffort: 'high', expectedRevision: 0 } });
  const settings = await ask('PUT', 'subtask', { ...inChat, body: { subtaskModel: body.modelId } });
  assert.deepEqual(readDelegationSettings(settings)?.effective, {
    subtaskModel: body.modelId,
    subtaskEffort: 'high',
    modelSource: 'conversation',
    effortSource: 'account',
  });
  assert.equal(
    readDelegationSettings({ ...settings, effective: { ...settings.effective, subtaskEffort: null } }),
    null,
  );
});
