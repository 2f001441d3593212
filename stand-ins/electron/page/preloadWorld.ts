import type { structuredText } from './structuredText.ts';
import type { worldLink } from './worldLink.ts';

export interface PreloadFacts {
  argv: string[];
  platform: string;
  arch: string;
  /** Names of the two functions that the world shares with the main process. */
  send: string;
  receive: string;
  /** Pixels of the screen for each point of a window. */
  scale: number;
}

/** What a page tells the main process. */
export type FromPage =
  | { type: 'send'; channel: string; args: unknown[] }
  | { type: 'invoke'; id: number; channel: string; args: unknown[] }
  | { type: 'preload-error'; name: string; message: string; stack: string };

/** What the main process tells a page. */
export type ToPage =
  { type: 'event'; channel: string; args: unknown[] } | { type: 'answer'; id: number; failed: boolean; value: unknown };

/** A file that a person gives to the page. */
export interface GivenFile {
  name: string;
  size: number;
  lastModified: number;
  path: string;
}

// biome-ignore lint/suspicious/noExplicitAny: the arguments are whatever the main process sent, as in Electron's types.
type Listener = (event: { sender: IpcRenderer; ports: [] }, ...args: any[]) => void;

export interface IpcRenderer {
  send(channel: string, ...args: unknown[]): void;
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  invoke(channel: string, ...args: unknown[]): Promise<any>;
  on(channel: string, listener: Listener): IpcRenderer;
  addListener(channel: string, listener: Listener): IpcRenderer;
  once(channel: string, listener: Listener): IpcRenderer;
  off(channel: string, listener: Listener): IpcRenderer;
  removeListener(channel: string, listener: Listener): IpcRenderer;
  removeAllListeners(channel?: string): IpcRenderer;
  listenerCount(channel: string): number;
}

/** What `electron` is in a preload script. */
export interface PreloadModule {
  ipcRenderer: IpcRenderer;
  contextBridge: { exposeInMainWorld(key: string, api: unknown): void };
  webUtils: { getPathForFile(file: File): string };
  webFrame: { getZoomFactor(): number };
}

/** The `electron` and `process` of a sandboxed preload script. Runs in the page, as source text. */
export function preloadWorld(
  facts: PreloadFacts,
  text: ReturnType<typeof structuredText>,
  link: ReturnType<typeof worldLink> | null,
  isMainFrame: boolean,
) {
  const world = globalThis as unknown as Record<string, (text: string) => void>;
  const post = world[facts.send]!;
  const tell = (message: FromPage) => post(text.write(message));

  const listeners = new Map<string, { listener: Listener; once: boolean }[]>();
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: unknown): void }>();
  let lastId = 0;

  const add = (channel: string, listener: Listener, once: boolean) => {
    listeners.set(channel, [...(listeners.get(channel) ?? []), { listener, once }]);
    return ipcRenderer;
  };
  const remove = (channel: string, listener: Listener) => {
    const entries = listeners.get(channel) ?? [];
    const at = entries.findLastIndex(entry => entry.listener === listener);
    listeners.set(
      channel,
      entries.filter((_, index) => index !== at),
    );
    return ipcRenderer;
  };
  const ipcRenderer: IpcRenderer = {
    send: (channel: string, ...args: unknown[]) => tell({ type: 'send', channel, args }),
    invoke(channel: string, ...args: unknown[]) {
      const id = ++lastId;
      return new Promise((resolve, reject) => {
        tell({ type: 'invoke', id, channel, args });
        waiting.set(id, { resolve, reject });
      });
    },
    on: (channel: string, listener: Listener) => add(channel, listener, false),
    addListener: (channel: string, listener: Listener) => add(channel, listener, false),
    once: (channel: string, listener: Listener) => add(channel, listener, true),
    off: remove,
    removeListener: remove,
    removeAllListeners(channel?: string) {
      if (channel === undefined) listeners.clear();
      else listeners.delete(channel);
      return ipcRenderer;
    },
    listenerCount: (channel: string) => listeners.get(channel)?.length ?? 0,
  };

  function receive(message: ToPage) {
    if (message.type === 'answer') {
      const call = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.failed) call?.reject(message.value);
      else call?.resolve(message.value);
      return;
    }
    for (const { listener, once } of listeners.get(message.channel) ?? []) {
      if (once) remove(message.channel, listener);
      try {
        listener({ sender: ipcRenderer, ports: [] }, ...message.args);
      } catch (error) {
        reportError(error);
      }
    }
  }

  const given = new Map<string, string>();
  const keyOf = (file: Omit<GivenFile, 'path'>) => [file.name, file.size, file.lastModified].join('/');

  Object.defineProperties(globalThis, {
    [facts.receive]: { value: (line: string) => receive(text.read(line) as ToPage) },
    /** A message with long parts: its line first, then all the bytes. */
    [`${facts.receive}File`]: {
      async value(file: File, lineLength: number) {
        const line = await file.slice(0, lineLength).text();
        receive(text.read(line, await file.slice(lineLength).arrayBuffer()) as ToPage);
      },
    },
    [`${facts.receive}Given`]: {
      value(files: GivenFile[]) {
        for (const file of files) given.set(keyOf(file), file.path);
      },
    },
  });

  const electron: PreloadModule = {
    ipcRenderer,
    contextBridge: {
      exposeInMainWorld(key: string, api: unknown) {
        link?.expose(key, api);
      },
    },
    webUtils: {
      getPathForFile(file: File) {
        if (!(file instanceof File)) throw new TypeError('Argument must be a File');
        return given.get(keyOf(file)) ?? '';
      },
    },
    webFrame: { getZoomFactor: () => devicePixelRatio / facts.scale },
  };
  const process = {
    argv: facts.argv,
    platform: facts.platform,
    arch: facts.arch,
    type: 'renderer',
    sandboxed: true,
    contextIsolated: true,
    isMainFrame,
  };
  const require = (name: string) => {
    if (name === 'electron' || name === 'electron/renderer') return electron;
    throw new Error(`module not found: ${name}`);
  };

  return (preload: (require: unknown, process: unknown, exports: object, module: object) => void) => {
    const module = { exports: {} };
    try {
      preload(require, process, module.exports, module);
    } catch (thrown) {
      const error = thrown instanceof Error ? thrown : new Error(String(thrown));
      console.error('Unable to load preload script', error);
      tell({ type: 'preload-error', name: error.name, message: error.message, stack: error.stack ?? '' });
    }
  };
}
