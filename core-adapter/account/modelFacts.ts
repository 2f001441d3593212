/** What Core tells of one model beside its name. A fact that does not read is left out alone. */
import { VESKBRELL_EFFORT_TIERS } from '../../core-contracts/account/effortTiers.ts';
import {
  CATALOG_MODEL_ID,
  USER_MODEL_ID,
  VESKBRELL_EFFORT_LATENCY_CLASSES,
  VESKBRELL_MODEL_AVAILABILITY_STATES,
  VESKBRELL_MODEL_CATEGORIES,
  VESKBRELL_MODEL_FEATURES,
  VESKBRELL_MODEL_INPUT_MODALITIES,
  VESKBRELL_MODEL_KINDS,
  VESKBRELL_MODEL_OPTION_SOURCES,
  VESKBRELL_MODEL_OUTPUT_MODALITIES,
  VESKBRELL_MODEL_PRICING_UNITS,
  VESKBRELL_MODEL_PROVIDER_PREFERENCES,
  VESKBRELL_PRICING_TIERS,
} from '../../core-contracts/account/modelValues.ts';
import {
  ifReads,
  type JsonRecord,
  or,
  orNull,
  own,
  type Read,
  readable,
  record,
  self,
  where,
} from '../../shared/reading/read.ts';
import { bool, count, displayText, int, is, like, number, oneOf, time } from '../../shared/reading/values.ts';

export const catalogModelId = like(CATALOG_MODEL_ID);
export const userModelId = like(USER_MODEL_ID);
export const modelKind = oneOf(VESKBRELL_MODEL_KINDS);
export const displayLabel = displayText(200);

/** Those entries of a list that this version knows, each once. */
const knownOf = <const T extends string>(members: readonly T[]) => readable(oneOf(members), { by: member => member });
/** The same, and nothing when there are none. */
export const someOf = <const T extends string>(members: readonly T[]) =>
  where(knownOf(members), found => found.length > 0);

export const effortTier = oneOf(VESKBRELL_EFFORT_TIERS);
const effortTiers = knownOf(VESKBRELL_EFFORT_TIERS);
const tiersOf = (model: JsonRecord) => effortTiers(own(model, 'effortTiers')) ?? [];

const tierFact = record({
  tier: effortTier,
  sampleCount: count,
  latencyClass: ifReads(oneOf(VESKBRELL_EFFORT_LATENCY_CLASSES)),
  /** What the tier costs, measured by the model's lowest. */
  costMultiplier: ifReads(where(number(0, 10_000), times => times > 0)),
});
const tierFacts = readable(tierFact, { look: 3, by: fact => fact.tier });
export type EffortTierFact = Read<typeof tierFact>;

/** The tiers that a model offers, and which of them it takes when nobody chooses. */
export const effort = {
  effortTiers: ifReads(effortTiers),
  defaultEffortTier: ifReads(
    self(model => {
      const tier = effortTier(own(model, 'defaultEffortTier'));
      return tier && tiersOf(model).includes(tier) ? tier : undefined;
    }),
  ),
};

const usd = ifReads(number(0));
export const parsePricing = record({
  currency: is('USD'),
  unit: oneOf(VESKBRELL_MODEL_PRICING_UNITS),
  inputPerMillion: usd,
  outputPerMillion: usd,
  perImage: usd,
  perSecond: usd,
  perRequest: usd,
  source: ifReads(like(/^[a-z0-9_]{1,40}$/)),
  verifiedAt: ifReads(like(/^\d{4}-\d{2}-\d{2}$/)),
});
export type ModelPricing = Read<typeof parsePricing>;

export const parseAvailability = record({
  state: or(oneOf(VESKBRELL_MODEL_AVAILABILITY_STATES), 'unknown' as const),
  latencyMs: orNull(int(0, 3_600_000)),
  checkedAt: orNull(time),
});
export type ModelAvailability = Read<typeof parseAvailability>;

const ofAnyModel = {
  category: ifReads(oneOf(VESKBRELL_MODEL_CATEGORIES)),
  modalities: ifReads(
    record({
      input: or(knownOf(VESKBRELL_MODEL_INPUT_MODALITIES), []),
      output: or(knownOf(VESKBRELL_MODEL_OUTPUT_MODALITIES), []),
    }),
  ),
  features: ifReads(someOf(VESKBRELL_MODEL_FEATURES)),
  pricingTier: ifReads(oneOf(VESKBRELL_PRICING_TIERS)),
  pricing: ifReads(parsePricing),
  availability: ifReads(parseAvailability),
  providerLabel: ifReads(displayLabel),
  source: ifReads(oneOf(VESKBRELL_MODEL_OPTION_SOURCES)),
  hidden: ifReads(is(true)),
};

/** Of a model that can be chosen for a chat. */
export const optionExtras = {
  ...ofAnyModel,
  ...effort,
  effortTierFacts: ifReads(
    self(model => {
      const facts = parseEffortTierFacts(own(model, 'effortTierFacts'), tiersOf(model));
      return facts.length > 0 ? facts : undefined;
    }),
  ),
  providerPreference: ifReads(oneOf(VESKBRELL_MODEL_PROVIDER_PREFERENCES)),
  freeAuto: ifReads(is(true)),
};

/** Of a model that makes images, videos or sound. */
export const mediaModel = record({
  ...ofAnyModel,
  modelId: catalogModelId,
  displayLabel,
  category: oneOf(VESKBRELL_MODEL_CATEGORIES),
  free: or(is(true), false),
  preferenceSelectable: ifReads(bool),
});
export type MediaModel = Read<typeof mediaModel>;

const extras = record(optionExtras);
export type ModelOptionExtras = Read<typeof extras>;
const autoExtras = record(effort);

export const parseModelOptionExtras = (option: unknown): ModelOptionExtras => extras(option) ?? {};
export const parseAutoOrchestratorExtras = (orchestrator: unknown) => autoExtras(orchestrator) ?? {};
export const parseModelCatalogEntry = orNull(mediaModel);

export function parseEffortTierFacts(facts: unknown, tiers: readonly string[]): EffortTierFact[] {
  return (tierFacts(facts) ?? []).filter(fact => tiers.includes(fact.tier));
}
