/**
 * What was typed, ticked or moved outside the message field. The main process keeps it, as it keeps the drafts: the browser
 * may lose what was written last.
 */
import type { Cancel, Clock } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';

const TELL_AFTER_MS = 300;
/** Beside the drafts of the same account, and apart from them. */
const placeOf = (account: string) => `${account} typed`;

export interface TypedOptions {
  api: { chat: Pick<WindowApi['chat'], 'drafts' | 'keepDraft'> };
  clock: Clock;
}

export function createTypedValues({ api, clock }: TypedOptions) {
  const store = createStore<ReadonlyMap<string, unknown>>(new Map());
  const changed = new Set<string>();
  let place: string | null = null;
  let cancelTelling: Cancel | null = null;

  function flush() {
    cancelTelling?.();
    cancelTelling = null;
    if (place !== null) {
      for (const key of changed) {
        const text = JSON.stringify(store.get().get(key)) ?? '';
        void ask(api.chat.keepDraft(place, { sessionId: key, text, onTheWay: [] }));
      }
    }
    changed.clear();
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    /** Undefined forgets it. */
    set(key: string, value: unknown) {
      store.set(held => (held.get(key) === value ? held : new Map(held).set(key, value)));
      changed.add(key);
      cancelTelling ??= clock.after(TELL_AFTER_MS, flush);
    },
    /** What this account left. Resolves once it is there. */
    async enter(account: string): Promise<void> {
      place = placeOf(account);
      const left = await ask(api.chat.drafts(place));
      if (isRefusal(left)) return;
      // What was typed in the meantime is newer.
      store.set(held => new Map([...left.map(one => [one.sessionId, parsedJson(one.text)] as const), ...held]));
    },
    /** Tells at once what would be told soon. */
    flush,
  };
}
