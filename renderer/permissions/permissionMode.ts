/** How far VeskBrell decides by itself in a chat. */
import { permissionAutoRoutes } from '../../core-contracts/approvals/permissionAutoRoutes.ts';
import { RUN_PERMISSION_MODES } from '../../core-contracts/run-stream/runCreate.ts';
import { createListeners } from '../../shared/listeners.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { api, isRefusal, type Refusal, settled } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { NEW_CHAT } from '../state/keptByConversation.ts';
import { modeOf } from './permissionAuto.ts';

export type PermissionMode = (typeof RUN_PERMISSION_MODES)[number];

/** Never asking is offered only to who has it already: Core alone may begin it. */
export const modesBeside = (now: PermissionMode | null) =>
  RUN_PERMISSION_MODES.filter(one => one !== 'bypass' || now === 'bypass');

/** The strictest first. */
const BY_RISK = ['plan', 'ask', 'auto', 'bypass'] as const satisfies readonly PermissionMode[];
const stricter = (one: PermissionMode, other: PermissionMode) =>
  BY_RISK.indexOf(one) < BY_RISK.indexOf(other) ? one : other;

interface Choice {
  /** Null leaves it to the settings. */
  mode: PermissionMode | null;
  /** What held before it, as far as that is known. */
  from?: PermissionMode | null;
  earlier?: Choice | undefined;
}

export type PermissionModes = ReturnType<typeof createPermissionModes>;

/** Core keeps the mode of a chat. A new one has no place there yet: the choice goes there with its first message. */
export function createPermissionModes({ core }: Pick<WindowApi, 'core'>) {
  const newChat = createStore<Choice>({ mode: null });
  /** The last choice for each other chat. */
  const choices = new Map<string, Choice>();
  /** Chats that Core has not taken it for yet. */
  const untold = new Set<string>();
  const changes = createListeners<[chat: string]>();
  newChat.subscribe(() => changes.tell(NEW_CHAT));
  const lines = new Map<string, Promise<unknown>>();

  const choiceOf = (chat: string) => (chat === NEW_CHAT ? newChat.get() : choices.get(chat));

  function hold(chat: string, choice: Choice) {
    choices.set(chat, choice);
    untold.add(chat);
    changes.tell(chat);
  }
  /** What Core has holds from now on. */
  function letGo(chat: string) {
    untold.delete(chat);
    changes.tell(chat);
  }

  /** One after the other, so that the last word counts. */
  async function tell(conversationId: string): Promise<Refusal | null> {
    const path = permissionAutoRoutes.mode.path({ conversationId });
    const choice = choices.get(conversationId);
    const before = lines.get(conversationId);
    const turn = (async () => {
      await before;
      if (!choice?.mode) return null;
      const { mode } = choice;
      return settled(core.permissionAutoRequest(path, { method: 'PUT', body: { mode } }), async () => {
        const now = await modeOf(conversationId);
        return isRefusal(now) ? null : now === mode;
      });
    })();
    lines.set(conversationId, turn);
    const answer = await turn;
    // Another choice has been made since.
    if (choices.get(conversationId) !== choice) return null;
    if (isRefusal(answer)) return answer;
    letGo(conversationId);
    return null;
  }

  return {
    newChat,
    chooseForNew: (mode: PermissionMode | null): void =>
      newChat.set(earlier => ({ mode, from: earlier.mode, earlier })),
    /** As the person has it from now on, before Core does. */
    chosen: (chat: string): PermissionMode | null =>
      chat === NEW_CHAT || untold.has(chat) ? (choiceOf(chat)?.mode ?? null) : null,
    /** Tells in which chat `chosen` may say something else now. */
    onChanged: changes.add,
    /** The last page left it with words that were not sent. Never asking is not begun by what lies on the disk. */
    takeBack(chat: string, left: string): void {
      const known = modesBeside(null).find(mode => mode === left);
      if (!known) return;
      const { mode } = choiceOf(chat) ?? {};
      const choice = { mode: mode ? stricter(mode, known) : known };
      if (chat === NEW_CHAT) newChat.set(choice);
      else hold(chat, choice);
    },

    /** Null when Core has it. What is sent meanwhile keeps to it already. `from`: what held until now. */
    async set(
      conversationId: string,
      mode: PermissionMode,
      from: PermissionMode | null = null,
    ): Promise<Refusal | null> {
      const earlier = choices.get(conversationId);
      hold(conversationId, { mode, from, earlier });
      const answer = await tell(conversationId);
      // The person is told so.
      if (answer) letGo(conversationId);
      return answer;
    },

    /**
     * What a message goes out with that is being sent now: the mode of this moment, or a stricter one that was chosen since.
     * Until Core has the choice each message carries it, or one would do more than was allowed.
     */
    forMessage(chat: string) {
      const then = choiceOf(chat);
      return (conversationId: string): { permissionMode?: PermissionMode } => {
        const now = choices.get(conversationId);
        const isUntold = untold.has(conversationId);
        if (isUntold) void tell(conversationId);
        if (!now?.mode) return {};
        if (now === then) return isUntold ? { permissionMode: now.mode } : {};
        let next = now;
        while (next.earlier && next.earlier !== then) next = next.earlier;
        return { permissionMode: stricter(then?.mode ?? next.from ?? 'ask', now.mode) };
      };
    },

    /** A new chat goes on under another name, or its words come back to the new chat. */
    move(from: string, to: string): void {
      const choice = choiceOf(from);
      if (from === NEW_CHAT) newChat.set({ mode: null });
      choices.delete(from);
      untold.delete(from);
      if (!choice?.mode) return;
      if (to === NEW_CHAT) {
        const { mode } = newChat.get();
        newChat.set({ mode: mode ? stricter(mode, choice.mode) : choice.mode });
      } else hold(to, choice);
    },
  };
}

export const permissionModes = createPermissionModes(api);
