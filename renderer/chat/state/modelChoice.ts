/** Which model answers, and how much it thinks, as far as Core offers a choice. */

import type { MediaModel } from '../../../core-adapter/account/modelFacts.ts';
import {
  readModelRoutingConversationPreference,
  readModelRoutingPreferences,
} from '../../../core-adapter/account/modelRoutingPreferences.ts';
import type { ModelOption, ModelSelectionOptions } from '../../../core-adapter/account/modelSelection.ts';
import { type EffortTier, VESKBRELL_EFFORT_TIERS } from '../../../core-contracts/account/effortTiers.ts';
import { optional, type Read, record } from '../../../shared/reading/read.ts';
import { oneOf, text } from '../../../shared/reading/values.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import type { KeptByConversation } from '../../state/keptByConversation.ts';

export type { EffortTier, ModelOption };

export interface Choice {
  modelId: string;
  effortTier?: EffortTier | undefined;
}
/** What a person wants of the answers in a conversation, for which Core keeps no place: it goes along with each message. */
export const readWishes = record({
  /** While Core chooses the model. */
  effortTier: optional(oneOf(VESKBRELL_EFFORT_TIERS)),
  /** Empty: Core's own choice. */
  imageModelId: optional(text(160, 0)),
});
export type Wishes = Read<typeof readWishes>;

export interface ModelChoice {
  /** Empty while nothing can be chosen. */
  options: readonly ModelOption[];
  /** How much it can think where Core chooses the model. */
  auto: Pick<ModelOption, 'effortTiers' | 'defaultEffortTier'>;
  /** Those that can be asked to make the pictures of an answer. */
  imageModels: readonly MediaModel[];
  /** By conversation, and under no id for a new chat. Null stands for Core's own choice. */
  chosen: ReadonlyMap<string, Choice | null>;
}

const NOTHING: ModelChoice = { options: [], auto: {}, imageModels: [], chosen: new Map() };

const toChoose = ({ options, autoOrchestrator: auto, mediaCatalog = [] }: ModelSelectionOptions) => ({
  options: options.filter(({ hidden }) => !hidden),
  auto: auto ?? {},
  imageModels: mediaCatalog.filter(
    ({ category, hidden, preferenceSelectable }) => category === 'image' && !hidden && preferenceSelectable !== false,
  ),
});

export function createModelChoice(
  api: Pick<WindowApi, 'modelSelection'>,
  wishes: Pick<KeptByConversation<Wishes>, 'of' | 'set'>,
) {
  const store = createStore<ModelChoice>(NOTHING);
  let identity = 0;
  let isAsked = false;
  const keep = (conversationId: string, choice: Choice | null) =>
    store.set(held => ({ ...held, chosen: new Map(held.chosen).set(conversationId, choice) }));

  const save = (conversationId: string, choice: Choice | null) =>
    ask(
      api.modelSelection.preference({
        method: choice ? 'PUT' : 'DELETE',
        scope: 'conversation',
        conversationId,
        ...(choice && { body: choice }),
      }),
    );

  return {
    get: store.get,
    subscribe: store.subscribe,

    /** Reads what can be chosen, and what was chosen for the conversation. */
    async open(conversationId: string | null): Promise<void> {
      const by = identity;
      if (!isAsked) {
        isAsked = true;
        const answer = await ask(api.modelSelection.getOptions());
        if (by !== identity) return;
        const offered = isRefusal(answer) ? null : toChoose(answer);
        if (!offered?.options.length) isAsked = false;
        else store.set(held => ({ ...held, ...offered }));
      }
      const place = conversationId ?? '';
      if (store.get().options.length === 0 || store.get().chosen.has(place)) return;
      const request = conversationId ? { scope: 'conversation', conversationId } : { scope: 'all' };
      const answer = await ask(api.modelSelection.preference({ method: 'GET', ...request }));
      if (by !== identity || isRefusal(answer) || store.get().chosen.has(place)) return;
      const chosen = conversationId
        ? readModelRoutingConversationPreference(answer.payload, conversationId)?.preference
        : readModelRoutingPreferences(answer.payload)?.newChatDefault;
      keep(place, chosen ? { modelId: chosen.modelId, effortTier: chosen.effortTier ?? undefined } : null);
    },

    /** False when Core did not take it; the earlier choice holds then. */
    async choose(conversationId: string | null, choice: Choice | null): Promise<boolean> {
      const place = conversationId ?? '';
      const before = store.get().chosen.get(place) ?? null;
      keep(place, choice);
      // A new chat has no place at Core yet: the choice goes there with its first message.
      if (conversationId === null) return true;
      const answer = await save(conversationId, choice);
      if (isRefusal(answer)) keep(place, before);
      return !isRefusal(answer);
    },

    /** What a message carries. The choice for a new chat becomes that of its conversation. */
    async forMessage(conversationId: string, wasNew: boolean) {
      const { chosen, imageModels } = store.get();
      const place = wasNew ? '' : conversationId;
      const choice = chosen.get(place);
      const wish = wishes.of(place);
      if (wasNew) wishes.set(conversationId, wish);
      if (wasNew && choice) {
        keep(conversationId, choice);
        await save(conversationId, choice);
      }
      const { effortTier } = choice ?? wish ?? {};
      // One that is offered no more would refuse the message.
      const imageModel = imageModels.find(({ modelId }) => modelId === wish?.imageModelId);
      return { ...(effortTier && { effortTier }), ...(imageModel && { requestedImageModelId: imageModel.modelId }) };
    },

    /** The person has other models of their own now: the chat that opens next asks again. */
    renew() {
      isAsked = false;
    },

    reset() {
      identity++;
      isAsked = false;
      store.set(NOTHING);
    },
  };
}
