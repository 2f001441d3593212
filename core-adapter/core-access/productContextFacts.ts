import { INTELLIGENT_UI_CONTRACTS } from '../../core-contracts/account/values.ts';
import { type JsonRecord, orNull, own, type Read, record } from '../../shared/reading/read.ts';
import { bool, count, is, object, oneOf, text } from '../../shared/reading/values.ts';

const yes = orNull(is(true));

const catalog = record({
  intelligentUiContract: orNull(oneOf(INTELLIGENT_UI_CONTRACTS)),
  kernelReadRoutes: orNull(record({ toolCalls: is(true), provenance: is(true) })),
  uiToolsSave: yes,
  uiStreamCompile: yes,
  composerScope: yes,
});

const personalAgent = orNull(record({ enabled: bool, reason: orNull(text(512)) }));
const activationLimits = orNull(record({ skills: orNull(count) }));

/** What Core can do for this client; a fact that it does not announce is null. */
export type ProductContextCatalog = Read<typeof catalog>;

export interface ProductContextFacts {
  personalAgent: Read<typeof personalAgent>;
  activationLimits: Read<typeof activationLimits>;
  /** Only when Core announced something of it: an older Core has none. */
  catalog?: ProductContextCatalog;
}

export const EMPTY_PRODUCT_CONTEXT_FACTS: ProductContextFacts = Object.freeze({
  personalAgent: null,
  activationLimits: null,
});

export function readProductContextCatalog(capabilities: unknown): ProductContextCatalog | null {
  const read = catalog(capabilities);
  return read && Object.values(read).some(fact => fact !== null) ? read : null;
}

/** What came with a product context, read from the context itself, else from what holds it. */
export function readVeskBrellProductContextFacts(data: unknown): ProductContextFacts {
  const envelope = object(data) ?? {};
  const places: JsonRecord[] = [object(own(envelope, 'productContext')) ?? {}, envelope];
  const first = <T>(key: string, read: (value: unknown) => T | null | undefined) => {
    for (const place of places) {
      const got = read(own(place, key));
      if (got !== null && got !== undefined) return got;
    }
    return null;
  };
  const announced = first('capabilities', readProductContextCatalog);
  return {
    personalAgent: first('personalAgent', personalAgent),
    activationLimits: first('activationLimits', activationLimits),
    ...(announced ? { catalog: announced } : {}),
  };
}

/** Whether a run stream asks for components as they grow: not when Core's catalog leaves them out. */
export const productContextUiStreamCompileWanted = (facts: ProductContextFacts | null | undefined): boolean =>
  facts?.catalog ? facts.catalog.uiStreamCompile === true : true;
