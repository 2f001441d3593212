import assert from 'node:assert/strict';
import { test } from 'node:test';
import { VESKBRELL_USER_MODEL_LIMITS } from '../../core-contracts/account/modelValues.ts';
import { modelRoutes } from '../../core-contracts/account/routes.ts';
import { createLocalCore } from '../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import {
  buildVeskBrellCatalogSearchQuery,
  buildVeskBrellUserModelOrderBody,
  parseModalityNames,
  parseUserModel,
  parseVeskBrellCatalogSearchResponse,
  parseVeskBrellUserModelAvailabilityResponse,
  parseVeskBrellUserModelsResponse,
  userModelFacts,
} from './userModels.ts';

const { searchLimitDefault, searchLimitMax, myModels } = VESKBRELL_USER_MODEL_LIMITS;

test('a search is always asked within its limits', () => {
  for (const [asked, expected] of [
    [undefined, `q=&limit=${searchLimitDefault}`],
    [{ q: ' two words ', limit: 2.9, cursor: ' 20 ' }, 'q=two+words&limit=2&cursor=20'],
    [{ limit: 'many', cursor: '  ' }, `q=&limit=${searchLimitDefault}`],
    [{ limit: 0 }, 'q=&limit=1'],
    [{ limit: 999 }, `q=&limit=${searchLimitMax}`],
  ] as const) {
    assert.equal(buildVeskBrellCatalogSearchQuery(asked), expected);
  }
});

test('what does not read in a list is left out and counted', () => {
  const type = 'model_routing.catalog_search.v1';
  const item = (at: unknown) => ({
    modelId: `maker/${at}`,
    provider: ' Maker ',
    modalities: { output: ['text'], input: ['image'] },
    price: 1,
  });
  const items = [item(1), item(1), { modelId: 'x' }, item(2), item(3)];
  const page = parseVeskBrellCatalogSearchResponse({ data: { type, items, nextCursor: ' ', total: 5 } });
  assert.deepEqual([page.items.length, page.droppedItems, page.extra, 'nextCursor' in page], [3, 2, ['total'], false]);
  assert.deepEqual(page.items[0], {
    modelId: 'maker/1',
    name: 'maker/1',
    provider: 'Maker',
    modalities: ['image', 'text'],
    added: false,
    kind: null,
    origin: null,
    extra: ['price'],
  });
  assert.throws(() => parseVeskBrellCatalogSearchResponse({ type, data: { type, items } }), /catalog search response/);
  assert.throws(() => parseVeskBrellUserModelsResponse({ type, items }), {
    message: 'Core user models response is invalid.',
  });
});

test('a model of the person’s own is called by what they called it, else by its name', () => {
  const nameOf = (displayLabel: unknown, metadata?: unknown) =>
    parseUserModel({ modelId: 'maker/1', displayLabel, metadata })?.displayLabel;
  assert.deepEqual([nameOf(' Mine '), nameOf('', { name: 'One' }), nameOf(7, [])], ['Mine', 'One', 'maker/1']);
  assert.deepEqual(parseModalityNames(['a b', 'x'.repeat(33), ...'abcdefghii']), [...'abcdefgh']);
});

test('an availability must be that of the model that was asked about', () => {
  const answer = { type: 'model_routing.user_model_availability.v1', modelId: 'maker/1', probeQueued: 'yes' };
  const read = parseVeskBrellUserModelAvailabilityResponse({ data: answer }, 'maker/1');
  assert.deepEqual([read.availability.state, read.probeQueued], ['unknown', null]);
  const other = { message: 'Core user model availability names another model.' };
  assert.throws(() => parseVeskBrellUserModelAvailabilityResponse(answer, 'maker/2'), other);
  assert.throws(() => parseVeskBrellUserModelAvailabilityResponse({ ...answer, modelId: 1 }), /is invalid/);
});

test('an order holds each model once, and not too many', () => {
  const many = (length: number) => Array.from({ length }, (_, at) => `maker/${at}`);
  assert.deepEqual(buildVeskBrellUserModelOrderBody(['a/2', 7, 'a/1', 'a/2']), { modelIds: ['a/2', 'a/1'] });
  assert.equal(buildVeskBrellUserModelOrderBody(many(myModels))?.modelIds.length, myModels);
  for (const unusable of [many(myModels + 1), ['nomaker'], [], 'a/1']) {
    assert.equal(buildVeskBrellUserModelOrderBody(unusable), null, JSON.stringify(unusable));
  }
});

test('the local Core’s catalog is searched page by page', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const { catalogSearch, userModels } = modelRoutes;
  const search = async (asked: object) => {
    const path = `${catalogSearch.path()}?${buildVeskBrellCatalogSearchQuery(asked)}`;
    return parseVeskBrellCatalogSearchResponse((await desktop.ask(catalogSearch, path)).body);
  };
  const first = await search({ q: 'studio 1', limit: 6 });
  const second = await search({ q: 'studio 1', limit: 6, cursor: first.nextCursor });
  assert.deepEqual([first.items.length, first.droppedItems, second.items.length > 0], [6, 0, true]);
  const own = parseVeskBrellUserModelsResponse((await desktop.ask(userModels, userModels.path())).body);
  assert.deepEqual([own.items.length, own.extra], [3, []]);
  assert.equal(userModelFacts(own.items[0]!).provider, 'studio-0');
});
