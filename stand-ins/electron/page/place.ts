import { setTimeout as pause } from 'node:timers/promises';
import type { Session as ProtocolSession } from '../chromium/connection.ts';
import { browser } from '../chromium/running.ts';
import type { Session } from '../session/session.ts';
import { start } from '../session/settings.ts';
import type { GuestPlace } from '../views/layers.ts';
import type { KeyTaker } from '../views/windowKeys.ts';
import { type LayerReport, WindowPage } from '../views/windowPage.ts';

const KEYS_WITHIN_MS = 5000;
const LOOK_EVERY_MS = 10;

/** Where a page lives: in a browser window of its own, or laid into one with others. */
export interface PagePlace {
  /** Opens the empty page and gives its target. `goesTo`: the address that it will be told to load, as far as is known. */
  open(heard: (report: LayerReport) => void, goesTo: () => string | null): Promise<string>;
  reload(session: ProtocolSession, ignoreCache: boolean): void;
  /** From now on a person types into this page. It hears so itself. */
  focus(session: ProtocolSession): Promise<unknown>;
  /** The page says that it has the focus, or that it lost it. Many may have one, but only one of a window has the keys. */
  felt(hasFocus: boolean): void;
  /** A frame of it that had the focus has gone. The browser would leave the keys of the whole window with it. */
  lostFrame(): void;
  /** Resolves when a person who types reaches this page, and fails when they write elsewhere. */
  typedInto(session: ProtocolSession): Promise<unknown>;
  zoom(steps: number): void;
  /** The page gets what the protocol types into it, wherever the person writes at that moment. */
  typeInto<T>(type: () => Promise<T>, lend: (keys: () => Promise<void>) => Promise<void>): Promise<T>;
  /** A person pressed here in the page, which gets the keys by that. */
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
  let hear = (_report: LayerReport) => {};
  return {
    asksBeforeUnload: true,
    isView: false,
    contextId: () => session.contextId(),
    async open(heard) {
      hear = heard;
      const browserContextId = await session.contextId();
      const target = { url: 'about:blank', newWindow: true, width, height, browserContextId };
      targetId = (await browser().send('Target.createTarget', target)).targetId;
      return targetId;
    },
    reload: (page, ignoreCache) => page.tell('Page.reload', { ignoreCache }),
    focus: page => page.send('Page.bringToFront'),
    felt: hasKeys => hear({ type: 'keys', hasKeys }),
    lostFrame: () => {},
    typedInto: page => page.send('Page.bringToFront'),
    zoom: () => {},
    typeInto: type => type(),
    pressed: () => {},
    close: () => browser().tell('Target.closeTarget', { targetId }),
    allow: () => {},
  };
}

/** One layer of a window. `isWhole`: it is the window's own page, and both close together. */
export class Layer implements PagePlace, KeyTaker {
  readonly asksBeforeUnload = false;
  readonly window: Promise<WindowPage>;
  followPerson?: (isActive: boolean) => void;
  readonly #session: Session;
  readonly #isWhole: boolean;
  #name: string | null = null;
  #hear = (_report: LayerReport) => {};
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
    this.#hear = heard;
    const window = await this.window;
    const guest = await window.add(WindowPage.partitionOf(this.#session.partition), heard, goesTo);
    this.#name = guest.name;
    if (this.#place) window.tell('place', guest.name, this.#place);
    if (window.keys.areAt(this)) window.tell('focus', guest.name);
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
    const window = await this.window;
    window.keys.give(this);
    if (this.#name) await window.ask('focus', this.#name);
  }

  /** What is not seen any more cannot be typed into. */
  loseKeys() {
    void this.window.then(window => {
      if (!window.keys.areAt(this)) return;
      window.keys.give(null);
      window.tell('focus', null);
    });
  }

  /** A person looks where they write before they type. */
  async typedInto() {
    const window = await this.window;
    for (const late = Date.now() + KEYS_WITHIN_MS; !window.keys.reach(this); await pause(LOOK_EVERY_MS)) {
      if (Date.now() > late) throw new Error('The keys of the window go elsewhere: a person would click here first.');
    }
    await Promise.race([Layer.#keysAreFree, pause(KEYS_WITHIN_MS, null, { ref: false })]);
    if (this.#name) await window.ask('focus', this.#name);
  }

  zoom(steps: number) {
    this.#act((window, name) => window.tell('zoom', name, steps));
  }

  keysMoved = (hasKeys: boolean) => this.#hear({ type: 'keys', hasKeys });

  felt(hasFocus: boolean) {
    if (!start.headless) this.#act(window => window.felt(this, hasFocus));
  }

  lostFrame() {
    this.#act((window, name) => window.tell('focusAgain', name));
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
    this.#act((window, name) => {
      window.pressedAt = { x: origin.x + x, y: origin.y + y };
      window.tell('clicked', name);
      window.keys.give(this);
    });
  }

  contextId = async () => undefined;

  close() {
    this.#act((window, name) => (this.#isWhole ? window.close() : window.remove(name)));
  }

  allow(permissions: string[]) {
    this.#act((window, name) => window.tell('allow', name, permissions));
  }
}
