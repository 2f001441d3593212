import type { Session as ProtocolSession } from '../chromium/connection.ts';
import { browser } from '../chromium/running.ts';
import type { Session } from '../session/session.ts';
import type { GuestPlace } from '../views/layers.ts';
import { type LayerReport, WindowPage } from '../views/windowPage.ts';

/** Where a page lives: in a browser window of its own, or laid into one with others. */
export interface PagePlace {
  /** Opens the empty page and gives its target. `goesTo`: the address that it will be told to load, as far as is known. */
  open(heard: (report: LayerReport) => void, goesTo: () => string | null): Promise<string>;
  reload(session: ProtocolSession, ignoreCache: boolean): void;
  /** The page gets the keys. */
  focus(session: ProtocolSession): Promise<unknown>;
  /** The page has the keys, whoever gave them. */
  hasKeys(): void;
  /** The page gets what the protocol types into it, wherever the person writes at that moment. */
  typeInto<T>(type: () => Promise<T>, lend: (keys: () => Promise<void>) => Promise<void>): Promise<T>;
  /** A person pressed here in the page. */
  pressed(point: Electron.Point): void;
  /** At once, without asking the page. */
  close(): void;
  /** The browser will ask for these on behalf of the page, and is to grant them. */
  allow(permissions: string[]): void;
  /** The browser context that permissions are set for; none for that of the profile. */
  contextId(): Promise<string | undefined>;
  /** Whether the browser itself asks a page before it goes. */
  readonly asksBeforeUnload: boolean;
  /** It lies over another page. */
  readonly isView: boolean;
}

/** Starts soonest, but nothing can lie over it. */
export function inOwnWindow(session: Session, { width, height }: { width: number; height: number }): PagePlace {
  let targetId = '';
  return {
    asksBeforeUnload: true,
    isView: false,
    contextId: () => session.contextId(),
    async open() {
      const browserContextId = await session.contextId();
      const target = { url: 'about:blank', newWindow: true, width, height, browserContextId };
      targetId = (await browser().send('Target.createTarget', target)).targetId;
      return targetId;
    },
    reload: (page, ignoreCache) => page.tell('Page.reload', { ignoreCache }),
    focus: page => page.send('Page.bringToFront'),
    hasKeys() {},
    typeInto: type => type(),
    pressed: () => {},
    close: () => browser().tell('Target.closeTarget', { targetId }),
    allow: () => {},
  };
}

/** One layer of a window. `isWhole`: it is the window's own page, and both close together. */
export class Layer implements PagePlace {
  readonly asksBeforeUnload = false;
  readonly window: Promise<WindowPage>;
  readonly #session: Session;
  readonly #isWhole: boolean;
  #name: string | null = null;
  #place: GuestPlace | null = null;

  constructor(window: WindowPage | Promise<WindowPage>, session: Session, isWhole: boolean) {
    this.window = Promise.resolve(window);
    this.#session = session;
    this.#isWhole = isWhole;
  }

  /** One page after the other: they all share the keys of one browser. */
  static #keysAreFree: Promise<void> = Promise.resolve();
  /** While something is being sent into this page. */
  #keys: { users: number; lent: Promise<void>; giveBack(): void } | null = null;

  get isView(): boolean {
    return !this.#isWhole;
  }

  async open(heard: (report: LayerReport) => void, goesTo: () => string | null): Promise<string> {
    const window = await this.window;
    const guest = await window.add(WindowPage.partitionOf(this.#session.partition), heard, goesTo);
    this.#name = guest.name;
    if (this.#place) window.tell('place', guest.name, this.#place);
    return guest.targetId;
  }

  #act(act: (window: WindowPage, name: string) => unknown) {
    this.window.then(window => this.#name && act(window, this.#name)).catch(() => {});
  }

  put(place: GuestPlace) {
    this.#place = place;
    this.#act((window, name) => window.tell('place', name, place));
  }

  /** The page's own command would end our conversation with it. */
  reload() {
    this.#act((window, name) => window.tell('reload', name));
  }

  async focus() {
    if (this.#name) await (await this.window).ask('focus', this.#name);
  }

  hasKeys() {
    this.#act((window, name) => window.tell('hasKeys', name));
  }

  typeInto<T>(type: () => Promise<T>, lend: (keys: () => Promise<void>) => Promise<void>): Promise<T> {
    const held = this.#keys ?? this.#borrowKeys(lend);
    this.#keys = held;
    held.users++;
    return held.lent.then(type).finally(() => {
      if (--held.users > 0) return;
      this.#keys = null;
      this.window.then(window => window.ask('giveKeysBack')).then(held.giveBack, held.giveBack);
    });
  }

  #borrowKeys(lend: (keys: () => Promise<void>) => Promise<void>) {
    const free = Layer.#keysAreFree;
    const { promise, resolve } = Promise.withResolvers<void>();
    Layer.#keysAreFree = promise;
    const keys = async () => {
      if (this.#name) await (await this.window).ask('borrowKeys', this.#name);
    };
    // A window that has gone lends nothing, and the page says so itself.
    return { users: 0, lent: free.then(() => lend(keys)).catch(() => {}), giveBack: () => resolve() };
  }

  pressed({ x, y }: Electron.Point) {
    const origin = this.#place?.bounds ?? { x: 0, y: 0 };
    this.#act(window => (window.pressedAt = { x: origin.x + x, y: origin.y + y }));
  }

  contextId = async () => undefined;

  close() {
    this.#act((window, name) => (this.#isWhole ? window.close() : window.remove(name)));
  }

  allow(permissions: string[]) {
    this.#act((window, name) => window.tell('allow', name, permissions));
  }
}
