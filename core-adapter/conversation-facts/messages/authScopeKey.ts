/** Who is signed in, and where that person works: the same key for the same user in the same product context. */
import { isRecord } from '../../../shared/reading/read.ts';
import {
  type ProductContext,
  parseVeskBrellProductContextResponse,
  productContextBindingKey,
} from '../../core-access/productContext.ts';

/** Null while nobody is signed in, or as long as the context is not known. */
export function authScopeKey(authState: unknown): string | null {
  if (!isRecord(authState) || !isRecord(authState.user)) return null;
  const { id } = authState.user;
  if (typeof id !== 'string' || id === '') return null;
  let context: ProductContext;
  try {
    context = parseVeskBrellProductContextResponse({ ok: true, productContext: authState.productContext });
  } catch {
    return null;
  }
  const { organizationId, workspaceId, projectId, product, productForm, policyVersion } = context;
  const binding = productContextBindingKey(context);
  return JSON.stringify([id, binding, organizationId, workspaceId, projectId, product, productForm, policyVersion]);
}
