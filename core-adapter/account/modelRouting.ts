/** Reads which model serves each role of the assistant now. */
import {
  CurrentModelRoutingResponseV2,
  type CurrentModelRoutingV2,
} from '../../core-contracts/account/modelRouting.ts';
import { PRODUCT, PRODUCT_FORMS } from '../../core-contracts/account/values.ts';
import { parse } from '../../shared/reading/pinned.ts';

const forms = new Set<string>(PRODUCT_FORMS);

export function parseVeskBrellModelRoutingResponse(answer: unknown, expectedContextId?: string): CurrentModelRoutingV2 {
  const { modelRouting } = parse(CurrentModelRoutingResponseV2, answer);
  const { product, productForm, contextId } = modelRouting;
  const elsewhere = expectedContextId !== undefined && contextId !== expectedContextId;
  if (product !== PRODUCT || !forms.has(productForm) || elsewhere) {
    throw new Error('Core model routing binding is invalid for VeskBrell.');
  }
  return modelRouting;
}

export const modelRoutingRoute = ({ routes }: Pick<CurrentModelRoutingV2, 'routes'>, role: string) =>
  routes.find(route => route.role === role) ?? null;
