import { createHash } from 'node:crypto';
import type { ProductContext } from '../../../core-adapter/core-access/productContext.ts';

export type Owned<Result> = { changed: false; result: Result } | { changed: true };

/**
 * Runs work for whoever is signed in now. When it is somebody else by its end, its result is dropped, and so is its
 * failure: neither belongs to the account that would see it.
 */
export const createOwnerGuard =
  (ownerKey: () => string | null) =>
  async <Result>(work: () => Promise<Result>): Promise<Owned<Result>> => {
    const owner = ownerKey();
    const isChanged = () => ownerKey() !== owner;
    try {
      const result = await work();
      return isChanged() ? { changed: true } : { changed: false, result };
    } catch (error) {
      if (isChanged()) return { changed: true };
      throw error;
    }
  };

/**
 * Names the account's place at Core in what outlives a session, such as the record of a saved file: the same after a
 * restart and a new sign-in, which `productContextBindingKey` is not. Null when signed out.
 */
export const contextKey = (context: ProductContext | null): string | null =>
  context &&
  createHash('sha256')
    .update(JSON.stringify([context.contextId, context.organizationId ?? null, context.workspaceId ?? null]))
    .digest('hex');
