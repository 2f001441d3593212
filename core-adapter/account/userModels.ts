/** The models that a person added from an outside catalog, and the search in it. */
import {
  VESKBRELL_CATALOG_SEARCH_TYPE,
  VESKBRELL_USER_MODEL_AVAILABILITY_TYPE,
  VESKBRELL_USER_MODEL_LIMITS,
  VESKBRELL_USER_MODEL_ORIGINS,
  VESKBRELL_USER_MODELS_TYPE,
} from '../../core-contracts/account/modelValues.ts';
import { modelRoutes } from '../../core-contracts/account/routes.ts';
import { hasDotSegment } from '../../core-contracts/routes.ts';
import {
  ifReads,
  isRecord,
  type JsonRecord,
  or,
  orNull,
  own,
  type Read,
  type Reader,
  record,
  self,
  to,
} from '../../shared/reading/read.ts';
import { bool, int, is, like, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { modelKind, parseAvailability, parsePricing, userModelId } from './modelFacts.ts';
import type { ModelRoutingCall } from './modelRoutingPreferences.ts';

const LIMITS = VESKBRELL_USER_MODEL_LIMITS;

/** Without the blanks around it, and only when something is left that is not too long. */
const bounded = (max: number) =>
  to(text(), sent => {
    const trimmed = sent.trim();
    return trimmed !== '' && trimmed.length <= max ? trimmed : undefined;
  });
const cursor = bounded(LIMITS.cursor);
const provider = bounded(80);
const name = bounded(160);
const label = bounded(LIMITS.displayLabel);
const kind = orNull(modelKind);
const origin = orNull(oneOf(VESKBRELL_USER_MODEL_ORIGINS));

/** The names of the keys beyond those that this version knows. */
const beyond =
  (...known: string[]) =>
  (sent: JsonRecord) =>
    Object.keys(sent).filter(key => !known.includes(key));

const modalityName = like(/^[A-Za-z0-9_.-]{1,32}$/);
/** Catalogs write them as one list, or as what goes in and what comes out. */
export function parseModalityNames(value: unknown): string[] {
  const lists = Array.isArray(value) ? [value] : isRecord(value) ? [own(value, 'input'), own(value, 'output')] : [];
  const names = lists
    .flatMap(list => (Array.isArray(list) ? list : []))
    .filter(name => modalityName(name) !== undefined);
  return [...new Set(names as string[])].slice(0, 8);
}

const facts = { provider: ifReads(provider), contextWindow: ifReads(int(1)), pricing: ifReads(parsePricing) };
const readFacts = record(facts);

const searchItem = record({
  modelId: userModelId,
  name: self(item => name(own(item, 'name')) ?? String(own(item, 'modelId'))),
  ...facts,
  modalities: parseModalityNames as Reader<string[]>,
  added: or(is(true), false),
  kind,
  origin,
  extra: self(
    beyond('modelId', 'name', 'provider', 'contextWindow', 'pricing', 'modalities', 'added', 'kind', 'origin'),
  ),
});
export type CatalogSearchItem = Read<typeof searchItem>;

const userModel = record({
  modelId: userModelId,
  displayLabel: self(model => {
    const metadata = object(own(model, 'metadata')) ?? {};
    return label(own(model, 'displayLabel')) ?? label(own(metadata, 'name')) ?? String(own(model, 'modelId'));
  }),
  /** What the catalog said of the model when it was added. */
  metadata: orNull(object),
  createdAt: orNull(time),
  kind,
  origin,
  extra: self(beyond('modelId', 'displayLabel', 'metadata', 'createdAt', 'kind', 'origin')),
});
export type UserModel = Read<typeof userModel>;

export const parseCatalogSearchItem = orNull(searchItem);
export const parseUserModel = orNull(userModel);

/** Some answers carry their record under `data`. */
const bodyOf = (answer: unknown): unknown =>
  isRecord(answer) && !Object.hasOwn(answer, 'type') && isRecord(own(answer, 'data')) ? own(answer, 'data') : answer;

function envelopeOf(answer: unknown, type: string, refusal: string): JsonRecord & { items: unknown[] } {
  const body = bodyOf(answer);
  if (!isRecord(body) || body['type'] !== type || !Array.isArray(body['items'])) throw new Error(refusal);
  return body as JsonRecord & { items: unknown[] };
}

/** The items that read, each model once, and how many were left out. */
function itemsOf<T extends { modelId: string }>(sent: readonly unknown[], read: (item: unknown) => T | null) {
  const items = new Map<string, T>();
  for (const raw of sent.slice(0, LIMITS.items)) {
    const item = read(raw);
    if (item && !items.has(item.modelId)) items.set(item.modelId, item);
  }
  return { items: [...items.values()], droppedItems: sent.length - items.size };
}

export function parseVeskBrellCatalogSearchResponse(answer: unknown) {
  const type = VESKBRELL_CATALOG_SEARCH_TYPE;
  const body = envelopeOf(answer, type, 'Core model catalog search response is invalid.');
  const nextCursor = cursor(own(body, 'nextCursor'));
  return {
    type,
    ...itemsOf<CatalogSearchItem>(body.items, parseCatalogSearchItem),
    ...(nextCursor !== undefined && { nextCursor }),
    extra: beyond('type', 'items', 'nextCursor')(body),
  };
}

export function parseVeskBrellUserModelsResponse(answer: unknown) {
  const type = VESKBRELL_USER_MODELS_TYPE;
  const body = envelopeOf(answer, type, 'Core user models response is invalid.');
  return { type, ...itemsOf<UserModel>(body.items, parseUserModel), extra: beyond('type', 'items')(body) };
}

const userModelAvailability = record({
  type: is(VESKBRELL_USER_MODEL_AVAILABILITY_TYPE),
  modelId: userModelId,
  kind,
  origin,
  availability: or(parseAvailability, { state: 'unknown' as const, latencyMs: null, checkedAt: null }),
  /** Whether Core will look again soon. */
  probeQueued: orNull(bool),
  extra: self(beyond('type', 'modelId', 'kind', 'origin', 'availability', 'probeQueued')),
});

export function parseVeskBrellUserModelAvailabilityResponse(answer: unknown, expectedModelId?: string) {
  const read = userModelAvailability(bodyOf(answer));
  if (!read) throw new Error('Core user model availability response is invalid.');
  if (expectedModelId !== undefined && read.modelId !== expectedModelId) {
    throw new Error('Core user model availability names another model.');
  }
  return read;
}

export const userModelFacts = ({ metadata }: Pick<UserModel, 'metadata'>) => readFacts(metadata) ?? {};

export function buildVeskBrellCatalogSearchQuery(
  asked: { q?: unknown; limit?: unknown; cursor?: unknown } = {},
): string {
  const { searchLimitDefault, searchLimitMax } = LIMITS;
  const limit = Math.trunc(Number(asked.limit ?? searchLimitDefault));
  const query = new URLSearchParams({
    q: String(asked.q ?? '')
      .trim()
      .slice(0, LIMITS.query),
    limit: String(Number.isFinite(limit) ? Math.min(Math.max(limit, 1), searchLimitMax) : searchLimitDefault),
  });
  const from = cursor(asked.cursor);
  if (from !== undefined) query.set('cursor', from);
  return query.toString();
}

const userModelChange = record({ displayLabel: ifReads(label), kind: ifReads(modelKind) });
/** What the person calls one of their models, and takes it for. Nothing of it is needed to add one. */
export const buildVeskBrellUserModelPutBody = (change: unknown) => userModelChange(change) ?? {};

/** What the window asks about the person's own models, as the request that Core takes; null for anything else. */
export function userModelBffRequest(request: unknown): ModelRoutingCall | null {
  if (!isRecord(request)) return null;
  const { operation } = request;
  if (operation === 'list') return { method: 'GET', path: modelRoutes.userModels.path() };
  if (operation === 'search') {
    return { method: 'GET', path: `${modelRoutes.catalogSearch.path()}?${buildVeskBrellCatalogSearchQuery(request)}` };
  }
  const modelId = userModelId(own(request, 'modelId'));
  // Its slashes go out escaped, and a server may take them for real ones.
  if (modelId === undefined || hasDotSegment(modelId)) return null;
  switch (operation) {
    case 'availability':
      return { method: 'GET', path: modelRoutes.userModelAvailability.path({ modelId }) };
    case 'save':
      return {
        method: 'PUT',
        path: modelRoutes.userModel.path({ modelId }),
        body: buildVeskBrellUserModelPutBody(request),
      };
    case 'remove':
      return { method: 'DELETE', path: modelRoutes.userModel.path({ modelId }) };
    default:
      return null;
  }
}

/** The person's own models in the order that they want; null when the list is of no use. */
export function buildVeskBrellUserModelOrderBody(modelIds: unknown): { modelIds: string[] } | null {
  const wanted = Array.isArray(modelIds) ? modelIds.filter((id): id is string => userModelId(id) !== undefined) : [];
  const distinct = [...new Set(wanted)];
  return distinct.length > 0 && distinct.length <= LIMITS.myModels ? { modelIds: distinct } : null;
}
