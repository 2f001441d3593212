import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type ProductContext,
  parseVeskBrellProductContextResponse,
  productContextBindingKey,
  sameProductContextBinding,
} from './productContext.ts';
import {
  EMPTY_PRODUCT_CONTEXT_FACTS,
  productContextUiStreamCompileWanted,
  readProductContextCatalog,
  readVeskBrellProductContextFacts,
} from './productContextFacts.ts';

const context = {
  contextId: `context_${'a'.repeat(32)}`,
  product: 'veskbrell',
  productForm: 'veskbrell_desktop_shell',
  sessionGeneration: 1,
  domain: 'main',
  organizationId: 'org',
  workspaceId: null,
  projectId: 'project',
  policyVersion: 'p1',
};
const answer = (changes: object = {}) => ({ ok: true, productContext: { ...context, ...changes } });

test('a context of this product reads, with what a newer Core adds', () => {
  const read = parseVeskBrellProductContextResponse(answer({ region: 'eu', personalAgent: { enabled: true } }));
  assert.deepEqual(read, { ...context, region: 'eu' });
  for (const other of [{ product: 'veskline' }, { productForm: 'veskbrell_ios' }]) {
    assert.throws(
      () => parseVeskBrellProductContextResponse(answer(other)),
      {
        message: 'The current ProductContext does not belong to VeskBrell.',
      },
      JSON.stringify(other),
    );
  }
  for (const broken of [
    null,
    [],
    'text',
    {},
    { ...answer(), ok: false },
    answer({ contextId: 'context_1' }),
    answer({ sessionGeneration: undefined }),
    answer({ organizationId: 7 }),
  ]) {
    assert.throws(() => parseVeskBrellProductContextResponse(broken), { name: 'ShapeError' }, JSON.stringify(broken));
  }
});

test('the binding changes with the session and the place, not with what is open there', () => {
  const read = (changes: object) => parseVeskBrellProductContextResponse(answer(changes));
  const held = read({});
  assert.ok(sameProductContextBinding(held, read({ projectId: 'other', policyVersion: 'p2' })));
  for (const changes of [
    { contextId: `context_${'b'.repeat(32)}` },
    { sessionGeneration: 2 },
    { organizationId: 'other' },
    { workspaceId: 'other' },
  ]) {
    assert.equal(sameProductContextBinding(held, read(changes)), false, JSON.stringify(changes));
  }
  assert.equal(sameProductContextBinding(null, null), false);
  const { workspaceId: _, ...without } = held;
  assert.equal(productContextBindingKey(held), productContextBindingKey(without as ProductContext));
});

test('the facts that come with a context', () => {
  const capabilities = { kernelReadRoutes: { toolCalls: true, provenance: true }, uiStreamCompile: 'yes' };
  const catalog = {
    intelligentUiContract: null,
    kernelReadRoutes: { toolCalls: true, provenance: true },
    uiToolsSave: null,
    uiStreamCompile: null,
    composerScope: null,
  };
  assert.deepEqual(
    readVeskBrellProductContextFacts({
      ...answer({ personalAgent: { enabled: false, reason: 'plan' }, capabilities }),
      personalAgent: { enabled: true },
      activationLimits: { skills: 3 },
    }),
    { personalAgent: { enabled: false, reason: 'plan' }, activationLimits: { skills: 3 }, catalog },
  );
  assert.equal(readProductContextCatalog({ kernelReadRoutes: { toolCalls: true } }), null);
  for (const nothing of [null, 'text', [], {}, answer(), { productContext: 7, capabilities: [] }]) {
    assert.deepEqual(readVeskBrellProductContextFacts(nothing), EMPTY_PRODUCT_CONTEXT_FACTS, JSON.stringify(nothing));
  }
});

test('an older Core is still asked for growing components', () => {
  const facts = (capabilities: object) => readVeskBrellProductContextFacts(answer({ capabilities }));
  assert.equal(productContextUiStreamCompileWanted(null), true);
  assert.equal(productContextUiStreamCompileWanted(facts({})), true);
  assert.equal(productContextUiStreamCompileWanted(facts({ uiToolsSave: true })), false);
  assert.equal(productContextUiStreamCompileWanted(facts({ uiStreamCompile: true })), true);
});
