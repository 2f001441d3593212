import { ASSISTANT_PRODUCT_FORMS, PRODUCT } from '../../core-contracts/account/values.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { asSent, either, isRecord, nullable, optional, type Read, record } from '../../shared/reading/read.ts';
import { count, id, is, object, text } from '../../shared/reading/values.ts';

const place = optional(nullable(text(512, 0)));

// Members that nobody here reads pass as Core sent them.
const productContext = asSent(
  record({
    contextId: id('context'),
    product: text(120),
    productForm: text(120),
    sessionGeneration: either(count, text(512)),
    organizationId: place,
    workspaceId: place,
    projectId: place,
    policyVersion: optional(nullable(either(count, text(512)))),
    domain: optional(nullable(text(512))),
  }),
);

const answer = record({ ok: is(true), productContext });

/** Core's word on the signed-in session: which product it is for, and where in the organization it works. */
export type ProductContext = Read<typeof productContext>;

const forms = new Set<string>(ASSISTANT_PRODUCT_FORMS);

export function parseVeskBrellProductContextResponse(data: unknown): ProductContext {
  const context = parse(answer, stripProductContextAdditiveFacts(data)).productContext;
  if (context.product !== PRODUCT || !forms.has(context.productForm)) {
    throw new Error('The current ProductContext does not belong to VeskBrell.');
  }
  return context;
}

/** The answer without the facts that `readVeskBrellProductContextFacts` reads apart. */
export function stripProductContextAdditiveFacts(data: unknown): unknown {
  if (!isRecord(data)) return data;
  const { personalAgent: _, ...rest } = data;
  const context = object(data['productContext']);
  if (!context) return rest;
  const { personalAgent: __, ...productContext } = context;
  return { ...rest, productContext };
}

/** Changes exactly when the session belongs to someone or somewhere else, and what was held must go. */
export const productContextBindingKey = (context: ProductContext): string =>
  JSON.stringify([
    context.contextId,
    context.sessionGeneration,
    context.organizationId ?? null,
    context.workspaceId ?? null,
  ]);

export const sameProductContextBinding = (
  a: ProductContext | null | undefined,
  b: ProductContext | null | undefined,
): boolean => !!a && !!b && productContextBindingKey(a) === productContextBindingKey(b);
