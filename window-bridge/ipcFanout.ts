/** One listener on the platform's side for each event channel, however many parts of the page subscribe to it. */
export interface IpcEvents {
  on(channel: string, listener: (event: unknown, ...args: unknown[]) => void): unknown;
  removeListener(channel: string, listener: (event: unknown, ...args: unknown[]) => void): unknown;
  removeAllListeners(channel: string): unknown;
}

type Callback = (...args: unknown[]) => void;
interface Entry {
  callbacks: Set<Callback>;
  listener: (event: unknown, ...args: unknown[]) => void;
}

export interface IpcFanout {
  subscribe(channel: string, callback: Callback): () => void;
  reset(channel: string): void;
  count(channel: string): number;
}

export function createIpcFanout(ipc: IpcEvents): IpcFanout {
  const entries = new Map<string, Entry>();

  function entryOf(channel: string): Entry {
    const held = entries.get(channel);
    if (held) return held;
    const callbacks = new Set<Callback>();
    const listener = (_event: unknown, ...args: unknown[]) => {
      for (const callback of [...callbacks]) {
        try {
          callback(...args);
        } catch (error) {
          // The other subscribers hear the event too; the page's error report still hears of this.
          setTimeout(() => {
            throw error;
          }, 0);
        }
      }
    };
    const entry = { callbacks, listener };
    entries.set(channel, entry);
    ipc.on(channel, listener);
    return entry;
  }

  return {
    subscribe(channel, callback) {
      const entry = entryOf(channel);
      const own: Callback = (...args) => callback(...args);
      entry.callbacks.add(own);
      return () => {
        if (entries.get(channel) !== entry || !entry.callbacks.delete(own) || entry.callbacks.size > 0) return;
        entries.delete(channel);
        try {
          ipc.removeListener(channel, entry.listener);
        } catch {
          // Nobody listens any more either way.
        }
      };
    },
    reset(channel) {
      ipc.removeAllListeners(channel);
      entries.delete(channel);
    },
    count: channel => entries.get(channel)?.callbacks.size ?? 0,
  };
}

const fanouts = new WeakMap<IpcEvents, IpcFanout>();
/** The same fan-out for the same object on every call. */
export function ipcFanoutFor(ipc: IpcEvents): IpcFanout {
  let fanout = fanouts.get(ipc);
  if (!fanout) {
    fanout = createIpcFanout(ipc);
    fanouts.set(ipc, fanout);
  }
  return fanout;
}
