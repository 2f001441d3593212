/** Which model answers, and how much it thinks, as far as Core offers a choice. */

import type { MediaModel } from '../../../core-adapter/account/modelFacts.ts';
import {
  readModelRoutingConversationPreference,
  readModelRoutingPreferences,
} from '../../../core-adapter/account/modelRoutingPreferences.ts';
import type { ModelOption, ModelSelectionOptions } from '../../../core-adapter/account/modelSelection.ts';
import { type EffortTier, VESKBRELL_EFFORT_TIERS } from '../../../core-contracts/account/effortTiers.ts';
import { type Clock, passedSince, systemClock } from '../../../shared/clock.ts';
import { optional, type Read, record } from '../../../shared/reading/read.ts';
import { oneOf, text } from '../../../shared/reading/values.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { ask, isRefusal, settled } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { type KeptByConversation, NEW_CHAT } from '../../state/keptByConversation.ts';
import { isConversation } from './places.ts';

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
  /** Conversations whose last choice Core did not take. */
  failed: ReadonlySet<string>;
}

const NOTHING: ModelChoice = { options: [], auto: {}, imageModels: [], chosen: new Map(), failed: new Set() };
/** Another device may have chosen since. */
const FRESH_MS = 30_000;

const toChoose = ({ options, autoOrchestrator: auto, mediaCatalog = [] }: ModelSelectionOptions) => ({
  options: options.filter(({ hidden }) => !hidden),
  auto: auto ?? {},
  imageModels: mediaCatalog.filter(
    ({ category, hidden, preferenceSelectable }) => category === 'image' && !hidden && preferenceSelectable !== false,
  ),
});

const isSame = (one: Choice | null, other: Choice | null) =>
  one?.modelId === other?.modelId && (one?.effortTier ?? null) === (other?.effortTier ?? null);

export function createModelChoice(
  api: Pick<WindowApi, 'modelSelection'>,
  wishes: Pick<KeptByConversation<Wishes>, 'of' | 'set'>,
  clock: Clock = systemClock,
) {
  const store = createStore<ModelChoice>(NOTHING);
  let isAsked = false;
  /** The last choice for each conversation, until Core has answered it. */
  const wanted = new Map<string, Promise<void>>();
  const readAt = new Map<string, number>();
  /** The person has chosen for new chats here, whatever is set for them. */
  let isNewChosen = false;

  const keep = (place: string, choice: Choice | null) =>
    store.set(held => {
      if (held.chosen.has(place) && isSame(held.chosen.get(place) ?? null, choice)) return held;
      return { ...held, chosen: new Map(held.chosen).set(place, choice) };
    });
  const note = (place: string, hasFailed: boolean) =>
    store.set(held => {
      if (held.failed.has(place) === hasFailed) return held;
      const others = [...held.failed].filter(one => one !== place);
      return { ...held, failed: new Set(hasFailed ? [...others, place] : others) };
    });

  /** As Core has it; undefined where that can't be read. */
  async function read(place: string): Promise<Choice | null | undefined> {
    const request = place ? { scope: 'conversation', conversationId: place } : { scope: 'all' };
    const answer = await ask(api.modelSelection.preference({ method: 'GET', ...request }));
    if (isRefusal(answer)) return undefined;
    const chosen = place
      ? readModelRoutingConversationPreference(answer.payload, place)?.preference
      : readModelRoutingPreferences(answer.payload)?.newChatDefault;
    if (chosen === undefined) return undefined;
    return chosen ? { modelId: chosen.modelId, effortTier: chosen.effortTier ?? undefined } : null;
  }

  const save = (conversationId: string, choice: Choice | null) =>
    settled(
      api.modelSelection.preference({
        method: choice ? 'PUT' : 'DELETE',
        scope: 'conversation',
        conversationId,
        ...(choice && { body: choice }),
      }),
      async () => {
        const now = await read(conversationId);
        return now === undefined ? null : isSame(now, choice);
      },
    );

  /** Choices for one conversation go one after the other, and of those that wait only the last. */
  function tell(conversationId: string, choice: Choice | null, before: Choice | null): Promise<void> {
    const earlier = wanted.get(conversationId);
    const isLast = () => wanted.get(conversationId) === done;
    const done = (async () => {
      await earlier;
      if (!isLast()) return;
      const answer = await save(conversationId, choice);
      const now = isRefusal(answer) ? await read(conversationId) : choice;
      if (!isLast()) return;
      wanted.delete(conversationId);
      keep(conversationId, now === undefined ? before : now);
      note(conversationId, isRefusal(answer));
    })();
    wanted.set(conversationId, done);
    return done;
  }
  /** The last one may have come while an earlier one was waited for. */
  async function told(conversationId: string): Promise<void> {
    for (let last = wanted.get(conversationId); last; last = wanted.get(conversationId)) await last;
  }

  return {
    get: store.get,
    subscribe: store.subscribe,

    /** Reads what can be chosen, and what was chosen for the conversation. */
    async open(conversationId: string | null): Promise<void> {
      if (!isAsked) {
        isAsked = true;
        const answer = await ask(api.modelSelection.getOptions());
        const offered = isRefusal(answer) ? null : toChoose(answer);
        if (!offered?.options.length) isAsked = false;
        else store.set(held => ({ ...held, ...offered }));
      }
      const place = conversationId ?? '';
      if (place === '' && isNewChosen) return;
      const isFresh = passedSince(clock, readAt.get(place) ?? Number.NEGATIVE_INFINITY) < FRESH_MS;
      if (store.get().options.length === 0 || isFresh || wanted.has(place)) return;
      readAt.set(place, clock.now());
      const before = store.get().chosen.get(place);
      const now = await read(place);
      if (now === undefined) return void readAt.delete(place);
      // What was chosen here in the meantime is newer.
      if (!wanted.has(place) && store.get().chosen.get(place) === before) keep(place, now);
    },

    /** Shown at once. Where Core does not take it, what Core has holds again. */
    async choose(conversationId: string | null, choice: Choice | null): Promise<void> {
      const place = conversationId ?? '';
      const before = store.get().chosen.get(place) ?? null;
      keep(place, choice);
      note(place, false);
      // A new chat has no place at Core yet: the choice goes there with its first message.
      if (conversationId === null) isNewChosen = true;
      else await tell(conversationId, choice, before);
    },

    /** What a message goes out with that is being sent now. */
    forMessage(place: string) {
      const carried = (of: string) => {
        const { chosen, imageModels } = store.get();
        const wish = wishes.of(of);
        const { effortTier } = chosen.get(of) ?? wish ?? {};
        // One that is offered no more would refuse the message.
        const imageModel = imageModels.find(({ modelId }) => modelId === wish?.imageModelId);
        return { ...(effortTier && { effortTier }), ...(imageModel && { requestedImageModelId: imageModel.modelId }) };
      };
      const modelOf = (of: string) => store.get().chosen.get(of)?.modelId;
      const [then, model] = [carried(place), modelOf(place)];
      return async (conversationId: string) => {
        // The message is for the model that was chosen before it: Core has to know that one first.
        await told(conversationId);
        // Another one may not think as much.
        return modelOf(conversationId) === model ? then : carried(conversationId);
      };
    },

    /** A new chat goes on under another name: what was chosen for it holds there, too. */
    move(from: string, to: string): void {
      if (to === NEW_CHAT) return;
      wishes.set(to, wishes.of(from));
      const choice = store.get().chosen.get(from) ?? null;
      if (choice === null && !(from === NEW_CHAT ? isNewChosen : store.get().chosen.has(from))) return;
      keep(to, choice);
      if (isConversation(to)) void tell(to, choice, null);
    },

    /** Something about models has changed in the settings: the chat that opens next asks again. */
    renew() {
      isAsked = false;
      readAt.clear();
    },
  };
}
