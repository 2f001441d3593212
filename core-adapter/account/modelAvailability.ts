/** How Core's models fare at the moment. */ // assumed
import { type Read, readable, record } from '../../shared/reading/read.ts';
import { is } from '../../shared/reading/values.ts';
import { catalogModelId, displayLabel, parseAvailability } from './modelFacts.ts';

const model = record({ modelId: catalogModelId, displayLabel, availability: parseAvailability });
export type ModelState = Read<typeof model>;

export const readModelAvailability = record({ ok: is(true), models: readable(model, { by: one => one.modelId }) });
