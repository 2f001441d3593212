/** Who hears the main window's keys before the page does, first one first. */
const ORDER = ['paste', 'voice', 'terminal', 'browserTabs'] as const;
export type KeyListenerName = (typeof ORDER)[number];

/** Answers true to swallow the key: neither the listeners behind it nor the page get it. */
export type KeyListener = (input: Electron.Input) => boolean;

export type KeyListeners = ReturnType<typeof createKeyListeners>;

export function createKeyListeners() {
  const listeners = new Map<KeyListenerName, KeyListener>();
  return {
    /** Sets the one listener of that name. Answers what removes it. */
    listen(name: KeyListenerName, listener: KeyListener): () => void {
      listeners.set(name, listener);
      return () => {
        if (listeners.get(name) === listener) listeners.delete(name);
      };
    },
    handle(event: { preventDefault(): void }, input: Electron.Input): void {
      if (ORDER.some(name => listeners.get(name)?.(input) === true)) event.preventDefault();
    },
  };
}
