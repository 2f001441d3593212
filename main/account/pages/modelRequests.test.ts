import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type CatalogSearchItem,
  parseVeskBrellCatalogSearchResponse,
  parseVeskBrellUserModelAvailabilityResponse,
  parseVeskBrellUserModelsResponse,
} from '../../../core-adapter/account/userModels.ts';
import { accountRoutes, modelRoutes } from '../../../core-contracts/account/routes.ts';
import type { ModelSelectionOptions } from '../../../window-contract/requests/accountPages.ts';
import { accountPages } from '../testing/accountPages.ts';

test('the window learns which model answers', async t => {
  const { account, core, ask } = await accountPages(t);
  assert.deepEqual(await ask('veskllm:getInfo'), {
    available: true,
    status: 'ready',
    mode: 'cloud',
    coreTarget: 'local',
    model: 'deepseek/deepseek-v4.1-flash',
    requiresAuth: false,
    runtimeName: 'VeskBrell',
    runtimeRoute: '/v2/model-routing/current',
  });
  const route = (role: string, available: boolean) => ({
    role,
    available,
    selectedModelId: 'a/b',
    fallbackModelIds: [],
  });
  const bound = { product: 'veskbrell', productForm: 'veskbrell_desktop_shell', contextId: 'c' };
  const body = { ok: true, modelRouting: { ...bound, routes: [route('general', false), route('code', true)] } };
  core.steer(modelRoutes.current, { body, times: 1 });
  const { available, status, reason } = await ask('veskllm:test');
  assert.deepEqual(
    [available, status, reason],
    [true, 'unavailable', 'VeskBrell has no available general Assistant route.'],
  );
  for (const [code, requiresAuth] of [
    [401, true],
    [500, false],
  ] as const) {
    core.steer(modelRoutes.current, { status: code, body: {}, times: 1 });
    const no = { available: false, status: 'unavailable', mode: 'cloud' };
    assert.deepEqual(await ask('veskllm:getInfo'), {
      ...no,
      requiresAuth,
      reason: `VeskBrell model routing returned HTTP ${code}.`,
    });
  }
  core.steer(modelRoutes.current, { body: '<html>', times: 1 });
  await assert.rejects(ask('veskllm:getInfo'), /expected JSON/);
  await account.signOut.handleAuthLogout();
  core.forgetRequests();
  assert.equal((await ask('veskllm:getInfo')).requiresAuth, true);
  await assert.rejects(ask('modelSelection:getOptions'), { message: 'Sign in to load VeskBrell model options.' });
  const { code, status: refused } = await ask('modelSelection:preference', { method: 'GET', scope: 'all' });
  assert.deepEqual([code, refused, core.requests()], ['auth_required', 401, []]);
});

test('an older BFF is asked for less, and only when it refuses the question', async t => {
  const { account, core, ask } = await accountPages(t);
  const { options } = modelRoutes;
  const queries = () => core.requests(options).map(({ path }) => path.split('?')[1] ?? '');
  assert.ok((await ask('modelSelection:getOptions')).options.length > 3);
  core.forgetRequests();
  core.steer(options, { status: 400, times: 2 });
  assert.ok((await ask('modelSelection:getOptions')).options.length > 3);
  assert.deepEqual(queries(), ['catalog=v2&overrides=v1', 'catalog=v2', '']);
  core.forgetRequests();
  core.steer(options, { status: 404, body: { message: 'Gone.' }, times: 1 });
  await assert.rejects(ask('modelSelection:getOptions'), { message: 'Gone.' });
  assert.equal(queries().length, 1);

  account.productContext.clearProductContext();
  core.steer(accountRoutes.productContext, { status: 503, times: 1 });
  await assert.rejects(ask('modelSelection:getOptions'), { message: 'VeskBrell ProductContext is unavailable.' });
  assert.ok((await ask('modelSelection:getOptions')).options.length > 3);
});

test('availability is asked for as many models as the window wants', async t => {
  const { core, ask } = await accountPages(t);
  for (const [limit, query] of [
    [200, '?limit=200'],
    [200.9, '?limit=200'],
    [0, ''],
    [201, ''],
    ['many', ''],
    [undefined, ''],
  ] as const) {
    core.forgetRequests();
    assert.equal((await ask('modelSelection:getAvailability', limit)).success, true, JSON.stringify(limit));
    assert.equal(core.requests()[0]!.path, modelRoutes.availability.path() + query);
  }
});

test('what a person prefers goes to Core when it makes sense', async t => {
  const { core, ask } = await accountPages(t);
  const noIds = { success: false, code: 'model_id_invalid', error: 'Model ids are invalid.' };
  assert.deepEqual(await ask('modelSelection:reorderUserModels', ['nomaker']), noIds);
  const noRequest = {
    success: false,
    code: 'model_preference_request_invalid',
    error: 'Model preference request is invalid.',
  };
  assert.deepEqual(await ask('modelSelection:preference', { method: 'GET' }), noRequest);
  assert.deepEqual(core.requests(), []);

  const ownModels = async (): Promise<string[]> => {
    const { options } = (await ask('modelSelection:getOptions')) as ModelSelectionOptions;
    return options.filter(({ source }) => source === 'user').map(({ modelId }) => modelId);
  };
  const order = (await ownModels()).reverse();
  assert.equal((await ask('modelSelection:reorderUserModels', order)).status, 200);
  assert.deepEqual(await ownModels(), order);

  const preference = { method: 'PUT', scope: 'new_chat_default', body: { modelId: 'openai/gpt-6-luna' } };
  const { payload } = await ask('modelSelection:preference', preference);
  assert.equal(payload.newChatDefault.modelId, 'openai/gpt-6-luna');
  core.steer(modelRoutes.newChatDefault, { status: 409, body: { error: 'Changed elsewhere.' }, times: 1 });
  const refused = { success: false, status: 409, error: 'Changed elsewhere.' };
  assert.deepEqual(await ask('modelSelection:preference', preference), refused);
});

test('a person finds models in the catalog, and keeps those that they want', async t => {
  const { core, ask } = await accountPages(t);
  const about = (operation: string, more: object = {}) => ask('modelSelection:userModels', { operation, ...more });
  for (const wrong of [
    null,
    { operation: 'buy' },
    { operation: 'save' },
    { operation: 'remove', modelId: 'a/b/../c' },
  ]) {
    assert.equal(
      (await ask('modelSelection:userModels', wrong)).code,
      'user_model_request_invalid',
      JSON.stringify(wrong),
    );
  }
  assert.deepEqual(core.requests(), []);

  const found = parseVeskBrellCatalogSearchResponse((await about('search', { q: 'model 42' })).payload);
  const [{ modelId, added }] = found.items as [CatalogSearchItem];
  assert.equal(added, false);
  const kept = async (answer: Promise<{ payload: unknown }>) =>
    parseVeskBrellUserModelsResponse((await answer).payload).items.map(item => item.displayLabel);
  const before = await kept(about('list'));
  assert.deepEqual(await kept(about('save', { modelId, displayLabel: ' My 42 ', origin: 'x' })), [...before, 'My 42']);
  assert.equal(core.requests(modelRoutes.userModel)[0]?.text, '{"displayLabel":"My 42"}');
  const { payload } = await about('availability', { modelId });
  assert.equal(parseVeskBrellUserModelAvailabilityResponse(payload, modelId).availability.state, 'available');
  assert.deepEqual(await kept(about('remove', { modelId })), before);
  assert.equal((await about('remove', { modelId })).code, 'model_unavailable');
});
