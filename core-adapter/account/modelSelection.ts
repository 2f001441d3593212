/** Which models a person can choose from, and the one that they picked for a run. */
import { AssistantModelSelectionV1 } from '../../core-contracts/account/modelSelection.ts';
import {
  MEDIA_CATALOG_LIMIT,
  VESKBRELL_MODEL_CATALOG_SCHEMA_VERSION,
  VESKBRELL_MODEL_POLICY_MODES,
  VESKBRELL_SELECTION_RESET_REASONS,
  VESKBRELL_USER_MODEL_LIMITS,
  VESKBRELL_USER_MODEL_OPTIONS_LIMIT,
} from '../../core-contracts/account/modelValues.ts';
import { ASSISTANT_PRODUCT_FORMS, PRODUCT } from '../../core-contracts/account/values.ts';
import { parse, plus } from '../../shared/reading/pinned.ts';
import {
  from,
  ifReads,
  isRecord,
  list,
  or,
  own,
  type Read,
  type Reader,
  readable,
  record,
  to,
} from '../../shared/reading/read.ts';
import { is, oneOf, text } from '../../shared/reading/values.ts';
import {
  catalogModelId,
  displayLabel,
  effort,
  effortTier,
  mediaModel,
  modelKind,
  optionExtras,
  someOf,
  userModelId,
} from './modelFacts.ts';

const named = { modelId: catalogModelId, displayLabel };
const option = record({ ...named, ...optionExtras });
export type ModelOption = Read<typeof option>;

// Core's own options must all read. Of the person's own models one may fail alone.
const isOfUser = (entry: unknown) => isRecord(entry) && own(entry, 'source') === 'user';
const allOptions = list(option);
const coreOptions: Reader<ModelOption[]> = (value, issues) =>
  allOptions(Array.isArray(value) ? value.filter(entry => !isOfUser(entry)) : value, issues);
const someOptions = readable(option, { look: VESKBRELL_USER_MODEL_OPTIONS_LIMIT });
const userOptions: Reader<ModelOption[]> = value =>
  Array.isArray(value) ? someOptions(value.filter(isOfUser)) : undefined;

const group = record({
  kind: or(modelKind, 'other' as const),
  modelIds: readable(userModelId, { look: VESKBRELL_USER_MODEL_LIMITS.items }),
});
export type ModelGroup = Read<typeof group>;

/** One group for each kind; a model belongs to the first that lists it. */
const groups = to(readable(group, { look: 32 }), entries => {
  const byKind = new Map<ModelGroup['kind'], string[]>();
  const placed = new Set<string>();
  for (const { kind, modelIds } of entries) {
    const together = byKind.get(kind) ?? [];
    byKind.set(kind, together);
    for (const modelId of modelIds) {
      if (placed.has(modelId)) continue;
      placed.add(modelId);
      together.push(modelId);
    }
  }
  return [...byKind].filter(([, ids]) => ids.length > 0).map(([kind, modelIds]): ModelGroup => ({ kind, modelIds }));
});
export const parseVeskBrellModelGroups = (value: unknown): ModelGroup[] | undefined => groups(value);

const bound = { product: text(120), productForm: text(120), contextId: text(120) };
const ofEitherPlace = {
  selectionResetReason: ifReads(oneOf(VESKBRELL_SELECTION_RESET_REASONS)),
  groups: ifReads(groups),
};
const optionsAnswer = record({
  modelSelection: record({
    ...bound,
    ...ofEitherPlace,
    options: coreOptions,
    userOptions: or(from('options', userOptions), []),
    // Nothing here needs these two, and their form is a guess: the models can be chosen without them.
    /** Chooses a model for each step of a run. */
    autoOrchestrator: ifReads(record({ ...named, ...effort })),
    /** Who makes images and videos for a model that cannot. */
    mediaDelegates: or(readable(record({ kind: modelKind, modelId: catalogModelId })), []),
    mediaCatalog: or(readable(mediaModel, { look: MEDIA_CATALOG_LIMIT }), []),
    catalogSchemaVersion: ifReads(is(VESKBRELL_MODEL_CATALOG_SCHEMA_VERSION)),
    modelPolicyModes: ifReads(someOf(VESKBRELL_MODEL_POLICY_MODES)),
    newChatDefaultModelId: ifReads(catalogModelId),
  }),
  ...ofEitherPlace,
});
export type ModelSelectionOptions = ReturnType<typeof parseVeskBrellModelSelectionOptionsResponse>;

const forms = new Set<string>(ASSISTANT_PRODUCT_FORMS);

/** What Core says counts only for the session for which it was asked. */
function assertAssistantBinding(
  { product, productForm, contextId }: { product: string; productForm: string; contextId: string },
  expectedContextId: string | undefined,
): void {
  const elsewhere = expectedContextId !== undefined && contextId !== expectedContextId;
  if (product !== PRODUCT || !forms.has(productForm) || elsewhere) {
    throw new Error('Core model selection binding is invalid for VeskBrell.');
  }
}

export function parseVeskBrellModelSelectionOptionsResponse(answer: unknown, expectedContextId?: string) {
  const { modelSelection, groups, selectionResetReason } = parse(optionsAnswer, answer);
  assertAssistantBinding(modelSelection, expectedContextId);
  const { userOptions, options, ...told } = modelSelection;
  const ofCore = new Set(options.map(({ modelId }) => modelId));
  return {
    ...(groups && { groups }),
    ...told,
    ...(selectionResetReason && { selectionResetReason }),
    options: [...options, ...userOptions.filter(({ modelId }) => !ofCore.has(modelId))],
  };
}

export interface PickedModel {
  requestedModelId: string;
  conversationId: string;
  runId: string;
  effortTier?: unknown;
  freeAuto?: unknown;
}

/** The request by which a picked model becomes a selection for one run. */
export function buildVeskBrellModelSelectionCreateRequest(picked: PickedModel) {
  const { requestedModelId, conversationId, runId } = picked;
  const tier = effortTier(picked.effortTier);
  return {
    requestedModelId,
    assistant: { conversationId, runId },
    ...(tier && { effortTier: tier }),
    ...(picked.freeAuto === true && { freeAuto: true as const }),
  };
}

const selectionAnswer = record({ selection: plus(AssistantModelSelectionV1, { effortTier }) });

export interface ExpectedSelection {
  contextId?: string;
  conversationId: string;
  runId: string;
  requestedModelId: string;
  /** `video` when the run is to make one. */
  transport: string;
}

export function parseVeskBrellModelSelectionCreateResponse(answer: unknown, expected: ExpectedSelection) {
  const { selection } = parse(selectionAnswer, answer);
  assertAssistantBinding(selection, expected.contextId);
  const { assistant, requestedModelId, role, lifecycle } = selection;
  if (
    assistant.conversationId !== expected.conversationId ||
    assistant.runId !== expected.runId ||
    requestedModelId !== expected.requestedModelId ||
    (role === 'video') !== (expected.transport === 'video') ||
    lifecycle !== 'issued'
  ) {
    throw new Error('Core model selection Assistant binding is invalid.');
  }
  return selection;
}
