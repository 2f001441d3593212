import { createHash } from 'node:crypto';
import type { ProductContext } from '../../../core-adapter/core-access/productContext.ts';

/**
 * Names the account's place at Core in what outlives a session, such as the record of a saved file: the same after a
 * restart and a new sign-in, which `productContextBindingKey` is not. Null when signed out.
 */
export const contextKey = (context: ProductContext | null): string | null =>
  context &&
  createHash('sha256')
    .update(JSON.stringify([context.contextId, context.organizationId ?? null, context.workspaceId ?? null]))
    .digest('hex');
