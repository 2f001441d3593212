/** Which model serves each role of the assistant. */ // assumed
import { list, nullable, type Read, record } from '../../shared/reading/read.ts';
import { bool, code, like, text } from '../../shared/reading/values.ts';
import { CATALOG_MODEL_ID } from './modelValues.ts';

const modelId = like(CATALOG_MODEL_ID);
const route = record({
  /** `general` answers in a chat. */
  role: code(120),
  available: bool,
  selectedModelId: nullable(modelId),
  fallbackModelIds: list(modelId),
});

const CurrentModelRoutingV2 = record({
  product: text(120),
  productForm: text(120),
  contextId: text(120),
  routes: list(route),
});
export type CurrentModelRoutingV2 = Read<typeof CurrentModelRoutingV2>;
export const CurrentModelRoutingResponseV2 = record({ modelRouting: CurrentModelRoutingV2 });
