/** How far VeskBrell decides by itself in a chat. */
import { permissionAutoRoutes } from '../../core-contracts/approvals/permissionAutoRoutes.ts';
import { RUN_PERMISSION_MODES } from '../../core-contracts/run-stream/runCreate.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { api, isRefusal, type Refusal, settled } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { modeOf } from './permissionAuto.ts';

export type PermissionMode = (typeof RUN_PERMISSION_MODES)[number];

/** Never asking is offered only to who has it already: Core alone may begin it. */
export const modesBeside = (now: PermissionMode | null) =>
  RUN_PERMISSION_MODES.filter(one => one !== 'bypass' || now === 'bypass');

/** Core keeps the mode of a chat. A new one has no place there yet: the choice goes there with its first message. */
export function createPermissionModes({ core }: Pick<WindowApi, 'core'>) {
  /** Null leaves the new chat to the settings. */
  const newChat = createStore<{ mode: PermissionMode | null }>({ mode: null });
  /** The last choice for chats that Core has not taken it for yet. An earlier one may have been the same. */
  const untold = new Map<string, { mode: PermissionMode }>();
  let begun: { conversationId: string; mode: PermissionMode } | null = null;
  const lines = new Map<string, Promise<unknown>>();
  let identity = 0;

  /** One after the other, so that the last word counts. */
  function tell(conversationId: string, mode: PermissionMode) {
    const path = permissionAutoRoutes.mode.path({ conversationId });
    const [before, by] = [lines.get(conversationId), identity];
    const turn = (async () => {
      await before;
      if (by !== identity) return null;
      return settled(core.permissionAutoRequest(path, { method: 'PUT', body: { mode } }), async () => {
        const now = await modeOf(conversationId);
        return isRefusal(now) ? null : now === mode;
      });
    })();
    lines.set(conversationId, turn);
    return turn;
  }

  return {
    newChat,
    /** As the person has it from now on, also before Core does. */
    chosen: (conversationId: string): PermissionMode | null => untold.get(conversationId)?.mode ?? null,

    /** Null when Core has it. What is sent meanwhile keeps to it already. */
    async set(conversationId: string, mode: PermissionMode): Promise<Refusal | null> {
      const choice = { mode };
      untold.set(conversationId, choice);
      const answer = await tell(conversationId, mode);
      if (untold.get(conversationId) !== choice) return null;
      untold.delete(conversationId);
      return isRefusal(answer) ? answer : null;
    },

    /** What a message carries. Until Core has the choice each of them does, or one would do more than was allowed. */
    async forMessage(conversationId: string, wasNew: boolean) {
      const { mode } = newChat.get();
      if (wasNew && mode) {
        begun = { conversationId, mode };
        untold.set(conversationId, { mode });
        newChat.set({ mode: null });
      }
      const choice = untold.get(conversationId);
      if (!choice) return {};
      const answer = await tell(conversationId, choice.mode);
      if (!isRefusal(answer) && untold.get(conversationId) === choice) untold.delete(conversationId);
      return { permissionMode: choice.mode };
    },

    /** The chat went again before its first message had left. */
    takenBack(conversationId: string) {
      if (begun?.conversationId === conversationId) newChat.set({ mode: begun.mode });
    },

    reset() {
      newChat.set({ mode: null });
      untold.clear();
      lines.clear();
      identity++;
      begun = null;
    },
  };
}

export const permissionModes = createPermissionModes(api);
