/** How far VeskBrell decides by itself in a chat. */
import { permissionAutoRoutes } from '../../core-contracts/approvals/permissionAutoRoutes.ts';
import { RUN_PERMISSION_MODES } from '../../core-contracts/run-stream/runCreate.ts';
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
  const lines = new Map<string, Promise<unknown>>();

  const choiceOf = (chat: string) => (chat === NEW_CHAT ? newChat.get() : choices.get(chat));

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
    untold.delete(conversationId);
    return null;
  }

  return {
    newChat,
    chooseForNew: (mode: PermissionMode | null): void =>
      newChat.set(earlier => ({ mode, from: earlier.mode, earlier })),
    chosenIn: (chat: string): PermissionMode | null => choiceOf(chat)?.mode ?? null,
    /** The last page left it with words for a new chat. Never asking is not begun by what lies on the disk. */
    takeBack(left: string): void {
      const known = modesBeside(null).find(mode => mode === left);
      if (known) newChat.set(({ mode }) => ({ mode: mode ? stricter(mode, known) : known }));
    },
    /** As the person has it from now on, also before Core does. */
    chosen: (conversationId: string): PermissionMode | null =>
      untold.has(conversationId) ? (choices.get(conversationId)?.mode ?? null) : null,

    /** Null when Core has it. What is sent meanwhile keeps to it already. `from`: what held until now. */
    async set(
      conversationId: string,
      mode: PermissionMode,
      from: PermissionMode | null = null,
    ): Promise<Refusal | null> {
      const earlier = choices.get(conversationId);
      choices.set(conversationId, { mode, from, earlier });
      untold.add(conversationId);
      const answer = await tell(conversationId);
      // What Core has holds again, and the person is told so.
      if (answer) untold.delete(conversationId);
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
      } else {
        choices.set(to, choice);
        untold.add(to);
      }
    },
  };
}

export const permissionModes = createPermissionModes(api);
