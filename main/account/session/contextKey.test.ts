import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProductContext } from '../../../core-adapter/core-access/productContext.ts';
import { contextKey } from './contextKey.ts';

test('the key of a place at Core outlives sessions and differs between places', () => {
  const context = { contextId: 'context_1', sessionGeneration: 1, workspaceId: 'w' } as ProductContext;
  const key = contextKey(context);
  assert.match(key ?? '', /^[0-9a-f]{64}$/);
  assert.equal(contextKey({ ...context, sessionGeneration: 2, organizationId: null }), key);
  const others = [{ contextId: 'context_2' }, { organizationId: 'w', workspaceId: null }, { workspaceId: 'x' }];
  assert.equal(new Set([key, ...others.map(other => contextKey({ ...context, ...other }))]).size, 4);
  assert.equal(contextKey(null), null);
});
