/** Where an element lies in its window, in whole pixels. */
export interface GuestPlace {
  /** Null fills the window. */
  bounds: Electron.Rectangle | null;
  /** Below zero it lies under all others: it goes on, and pictures can be taken of it. */
  order: number;
  /** Clicks go through to what lies below. */
  isClickThrough: boolean;
  /** Lies behind a page that has no colour of its own. Without it one sees what lies below. */
  background?: string;
}

export type Layers = {
  add(name: string, partition: string, address: string): Promise<void>;
  place(name: string, place: GuestPlace): void;
  remove(name: string): void;
  reload(name: string): void;
  /** From now on a person types into this guest, or to nobody. */
  focus(name: string | null): void;
  /** If it has the keys, it gets them anew. */
  focusAgain(name: string): void;
  /** They clicked into it, so the browser has given it the keys already. */
  clicked(name: string): void;
  /** The keys go to this guest, until they are given back to whom the person types to. */
  borrowKeys(name: string): void;
  giveKeysBack(): void;
  /** The browser keeps it for all pages of the site. */
  zoom(name: string, steps: number): Promise<void>;
  allow(name: string, permissions: string[]): void;
  wipe(partition: string): Promise<void>;
  /** What the window is called. */
  name(title: string): void;
};

/** An element as the browser gives it to its own page alone. */
interface WebviewElement extends HTMLElement {
  partition: string;
  src: string;
  reload(): void;
  setZoom(factor: number, done: () => void): void;
  getZoom(done: (factor: number) => void): void;
  clearData(since: object, what: object, done: () => void): void;
}
type RequestEvent = Event & { permission: string; request: { allow(): void; deny(): void } };
type NewWindowEvent = Event & {
  targetUrl: string;
  name: string;
  windowOpenDisposition: string;
  window: { discard(): void };
};

/** Runs in the window's page, as source text. False while the browser has not brought its element yet. */
export function layersOfWindow(binding: string): boolean {
  const isThere = document.body && document.createElement('webview').constructor.name === 'ChromeWebViewElement';
  if (!isThere) return false;
  const report = (globalThis as unknown as Record<string, (text: string) => void>)[binding]!;
  document.head.replaceChildren();
  document.body.replaceChildren();
  document.body.style.cssText = 'margin:0;overflow:hidden;background:#fff';
  const guests = new Map<string, { element: WebviewElement; allowed: Set<string> }>();

  /** Whom the person types to. */
  let owner: HTMLElement | null = null;
  /** Who has the keys of the browser. After a click into another guest, the one before still counts as the active one. */
  let holder: HTMLElement | null = null;
  let isLent = false;
  function giveKeys(element: HTMLElement) {
    // On the active element `focus` does nothing.
    if (document.activeElement === element && holder !== element) element.blur();
    element.focus();
    holder = element;
  }
  const layers: Layers = {
    name: title => void (document.title = title),
    add(name, partition, address) {
      const element = document.createElement('webview') as unknown as WebviewElement;
      const allowed = new Set(['download', 'fullscreen']);
      guests.set(name, { element, allowed });
      element.partition = partition;
      element.setAttribute('allowtransparency', '');
      element.style.cssText = 'position:fixed;left:0;top:0;width:100%;height:100%;z-index:-1;outline:none';
      element.addEventListener('permissionrequest', event => {
        const { permission, request } = event as RequestEvent;
        event.preventDefault();
        if (allowed.has(permission)) request.allow();
        else request.deny();
        if (permission === 'fullscreen') report(JSON.stringify({ guest: name, type: 'full-screen' }));
      });
      element.addEventListener('newwindow', event => {
        const { targetUrl: url, name: target, windowOpenDisposition, window } = event as NewWindowEvent;
        event.preventDefault();
        window.discard();
        const tab = /(?:foreground|background)_tab/.exec(windowOpenDisposition)?.[0];
        const disposition = tab?.replace('_', '-') ?? 'new-window';
        report(JSON.stringify({ guest: name, type: 'new-window', url, name: target, disposition }));
      });
      element.src = address;
      return new Promise(resolve => {
        element.addEventListener('loadstop', () => resolve(), { once: true });
        document.body.append(element);
      });
    },
    place(name, { bounds, order, isClickThrough, background = '' }) {
      const style = guests.get(name)?.element.style;
      if (!style) return;
      const { x = 0, y = 0, width, height } = bounds ?? {};
      style.left = `${x}px`;
      style.top = `${y}px`;
      style.width = width === undefined ? '100%' : `${width}px`;
      style.height = height === undefined ? '100%' : `${height}px`;
      style.zIndex = `${order}`;
      style.pointerEvents = isClickThrough ? 'none' : '';
      style.background = background;
    },
    remove(name) {
      guests.get(name)?.element.remove();
      guests.delete(name);
    },
    reload: name => guests.get(name)?.element.reload(),
    focus(name) {
      owner = guests.get(name ?? '')?.element ?? null;
      if (isLent) return;
      // Once more, and a frame in the page would lose them.
      if (owner) return void (holder === owner || giveKeys(owner));
      holder?.blur();
      holder = null;
    },
    focusAgain(name) {
      const { element } = guests.get(name) ?? {};
      if (!element || holder !== element) return;
      holder = null;
      giveKeys(element);
    },
    clicked: name => void (owner = holder = guests.get(name)?.element ?? null),
    borrowKeys(name) {
      const { element } = guests.get(name) ?? {};
      if (!element) return;
      isLent = true;
      if (holder !== element) giveKeys(element);
    },
    giveKeysBack() {
      isLent = false;
      if (owner?.isConnected && holder !== owner) giveKeys(owner);
    },
    async zoom(name, steps) {
      const { element } = guests.get(name) ?? {};
      if (!element) return;
      const before = steps === 0 ? 1 : await new Promise<number>(resolve => element.getZoom(resolve));
      await new Promise<void>(done => element.setZoom(before * 1.2 ** (steps / 2), done));
    },
    allow(name, permissions) {
      for (const permission of permissions) guests.get(name)?.allowed.add(permission);
    },
    async wipe(partition) {
      // Only a page of the partition can do it.
      const open = [...guests.values()].find(({ element }) => element.partition === partition);
      const name = `wipe ${partition}`;
      if (!open) await layers.add(name, partition, 'about:blank');
      const { element } = open ?? guests.get(name)!;
      const kinds = ['appcache', 'cache', 'cookies', 'fileSystems', 'indexedDB', 'localStorage', 'webSQL'];
      const what = Object.fromEntries(kinds.map(kind => [kind, true]));
      await new Promise<void>(done => element.clearData({ since: 0 }, what, done));
      if (!open) layers.remove(name);
    },
  };
  Object.assign(globalThis, { layers });
  return true;
}
