/** How far VeskBrell decides by itself in a chat. */
import { permissionAutoRoutes } from '../../core-contracts/approvals/permissionAutoRoutes.ts';
import { RUN_PERMISSION_MODES } from '../../core-contracts/run-stream/runCreate.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

export type PermissionMode = (typeof RUN_PERMISSION_MODES)[number];

/** Never asking is offered only to who has it already: Core alone may begin it. */
export const modesBeside = (now: PermissionMode | null) =>
  RUN_PERMISSION_MODES.filter(one => one !== 'bypass' || now === 'bypass');

/** Core keeps the mode of a chat. A new one has no place there yet: the choice goes there with its first message. */
export function createPermissionModes({ core }: Pick<WindowApi, 'core'>) {
  /** Null leaves the new chat to the settings. */
  const newChat = createStore<{ mode: PermissionMode | null }>({ mode: null });
  /** Chosen for chats that Core has not taken it for yet. */
  const untold = new Map<string, PermissionMode>();
  let begun: { conversationId: string; mode: PermissionMode } | null = null;

  async function set(conversationId: string, mode: PermissionMode) {
    const path = permissionAutoRoutes.mode.path({ conversationId });
    const answer = await ask(core.permissionAutoRequest(path, { method: 'PUT', body: { mode } }));
    if (!isRefusal(answer)) untold.delete(conversationId);
    return answer;
  }

  return {
    newChat,
    set,

    /** What a message carries. Until Core has the choice each of them does, or one would do more than was allowed. */
    async forMessage(conversationId: string, wasNew: boolean) {
      const { mode } = newChat.get();
      if (wasNew && mode) {
        begun = { conversationId, mode };
        untold.set(conversationId, mode);
        newChat.set({ mode: null });
      }
      const permissionMode = untold.get(conversationId);
      if (!permissionMode) return {};
      await set(conversationId, permissionMode);
      return { permissionMode };
    },

    /** The chat went again before its first message had left. */
    takenBack(conversationId: string) {
      if (begun?.conversationId === conversationId) newChat.set({ mode: begun.mode });
    },

    reset() {
      newChat.set({ mode: null });
      untold.clear();
      begun = null;
    },
  };
}

export const permissionModes = createPermissionModes(api);
