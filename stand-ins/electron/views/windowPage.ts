import type { Session as ProtocolSession } from '../chromium/connection.ts';
import { browser, connection } from '../chromium/running.ts';
import { firstAddress } from '../page/history.ts';
import { screenFacts } from '../page/source.ts';
import { start } from '../session/settings.ts';
import { takeFirstWindow } from '../startBrowser.ts';
import { type NativeImage, nativeImage } from '../surfaces/nativeImage.ts';
import { type GuestPlace, type Layers, layersOfWindow } from './layers.ts';
import { type KeyTaker, WindowKeys } from './windowKeys.ts';

/**
 * An empty file of the one page that Chromium lets lay other pages into itself, as `<webview>` elements. Nothing of the
 * browser's own runs in it. The application's page and every view are such elements, and Chromium itself draws them,
 * takes clicks and keys for them, and keeps their data apart.
 */
const ADDRESS = 'chrome://glic/shared/web_view_type.js';
const BINDING = 'reportOfLayers';
const COVERS = 'stand-in covers';
const ABOVE_ALL = 1_000_000;
const LOOK_EVERY_MS = 5;
const READY_WITHIN_MS = 20_000;
const FOCUS_MOVES_WITHIN_MS = 100;

/** What a page hears of its place in a window. */
export type LayerReport =
  | {
      guest: string;
      type: 'new-window';
      url: string;
      name: string;
      disposition: Electron.HandlerDetails['disposition'];
    }
  | { guest: string; type: 'full-screen' }
  | { type: 'keys'; hasKeys: boolean };

let lastWindow = 0;
let lastGuest = 0;
const openPages: WindowPage[] = [];
const waiting: ((page: WindowPage) => void)[] = [];

/** The page that fills a window: what the application calls a page of the window is laid into it. */
export class WindowPage {
  readonly opened: Promise<{ targetId: string; session: ProtocolSession }>;
  readonly #reports = new Map<string, (report: LayerReport) => void>();
  #isClosed = false;
  /** Where a person last pressed in this window. */
  pressedAt: Electron.Point = { x: 0, y: 0 };
  /** A menu lies over the window, which keeps the focus meanwhile. */
  isCovered = false;
  readonly keys = new WindowKeys();
  /** With a screen: hears whether the person is in this window. One that is drawn over it hears for itself. */
  followPerson = (_isActive: boolean) => {};
  readonly #felt = new Set<KeyTaker>();

  constructor(size: { width: number; height: number }) {
    this.opened = this.#open(size);
    this.opened.catch(() => this.#end());
    openPages.push(this);
    for (const resolve of waiting.splice(0)) resolve(this);
  }

  /** The browser's own name for a partition: without one the data would go with the window. */
  static partitionOf = (name: string) => name || 'persist:default';

  /** Forgets all that pages of this partition stored. */
  static async wipe(partition: string) {
    await openPages[0]?.ask('wipe', WindowPage.partitionOf(partition));
  }

  /** Where a view lives that is in no window yet. */
  static async forViews(): Promise<WindowPage> {
    return openPages[0] ?? new Promise(resolve => waiting.push(resolve));
  }

  /** The window as a person sees it, with all that lies in it. */
  static front = async (): Promise<ProtocolSession> => (await (await WindowPage.forViews()).opened).session;

  async #open({ width, height }: { width: number; height: number }) {
    const first = takeFirstWindow();
    const targetId = first
      ? await first
      : await targetOnceThere(`${ADDRESS}#${++lastWindow}`, url =>
          browser().send('Target.createTarget', { url, newWindow: true, width, height }),
        );
    const { sessionId } = await browser().send('Target.attachToTarget', { targetId, flatten: true });
    const session = connection().session(sessionId);
    session.onEnd(() => this.#end());
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== BINDING) return;
      const report = JSON.parse(payload) as LayerReport & { guest: string };
      this.#reports.get(report.guest)?.(report);
    });
    await Promise.all([session.send('Runtime.enable'), session.send('Runtime.addBinding', { name: BINDING })]);
    if (first) await session.send('Page.navigate', { url: ADDRESS });
    const set = `(${layersOfWindow})('${BINDING}')`;
    for (const late = Date.now() + READY_WITHIN_MS; ; ) {
      const { result } = await session.send('Runtime.evaluate', { expression: set }).catch(() => ({ result: null }));
      if (result?.value === true) break;
      if (session.ended || Date.now() > late) throw new Error('This Chromium lays no pages into its windows.');
      await new Promise(resolve => setTimeout(resolve, LOOK_EVERY_MS));
    }
    const { result } = await session.send('Runtime.evaluate', { expression: 'devicePixelRatio' });
    screenFacts.scale = Number(result.value);
    return { targetId, session };
  }

  /** Opens an empty page in this one. It lies below all others until it gets a place. */
  async add(
    partition: string,
    heard: (report: LayerReport) => void,
    goesTo: () => string | null = () => null,
  ): Promise<Guest> {
    const { session } = await this.opened;
    const name = `${++lastGuest}`;
    this.#reports.set(name, heard);
    // Nobody else has this address, so it tells which target belongs to the element.
    const address = firstAddress(name, goesTo());
    const add = (url: string) => this.#call(session, 'add', name, partition, url);
    return { name, targetId: await targetOnceThere(address, add) };
  }

  /** Lays an empty page over all that is in the window. It has the keys until it goes. */
  async cover(): Promise<{ targetId: string; close(): void }> {
    const { name, targetId } = await this.add(COVERS, () => {});
    this.place(name, { bounds: null, order: ABOVE_ALL, isClickThrough: false });
    this.isCovered = true;
    await this.ask('borrowKeys', name);
    return {
      targetId,
      close: () => {
        this.isCovered = false;
        this.tell('giveKeysBack');
        this.remove(name);
      },
    };
  }

  /** With a screen the browser itself moves the focus, and only its pages tell. */
  felt(page: KeyTaker, hasFocus: boolean) {
    if (hasFocus) {
      this.#felt.add(page);
      this.keys.give(page);
      (page.followPerson ?? this.followPerson)(true);
    } else if (this.#felt.delete(page)) {
      const follow = page.followPerson ?? this.followPerson;
      // It may have gone to another page of this window.
      setTimeout(() => this.#felt.size > 0 || this.isCovered || follow(false), FOCUS_MOVES_WITHIN_MS);
    }
  }

  place = (guest: string, place: GuestPlace) => this.tell('place', guest, place);

  /** Ends the page of the element. */
  remove(guest: string) {
    this.#reports.delete(guest);
    this.tell('remove', guest);
  }

  tell<Name extends keyof Layers>(name: Name, ...args: Parameters<Layers[Name]>) {
    this.opened.then(({ session }) => this.#call(session, name, ...args)).catch(() => {});
  }

  async ask<Name extends keyof Layers>(name: Name, ...args: Parameters<Layers[Name]>): Promise<void> {
    const { session } = await this.opened;
    await this.#call(session, name, ...args);
  }

  async #call<Name extends keyof Layers>(session: ProtocolSession, name: Name, ...args: Parameters<Layers[Name]>) {
    const { exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: `layers.${name}(...${JSON.stringify(args)})`,
      awaitPromise: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }

  async picture(): Promise<NativeImage> {
    const { session } = await this.opened;
    const { data } = await session.send('Page.captureScreenshot', { format: 'png' });
    return nativeImage.createFromBuffer(Buffer.from(data, 'base64'));
  }

  /** The window has no bars that count, so its page gets the size that the application asks for. */
  resize(width: number, height: number) {
    if (!start.headless) return;
    const size = { width, height, deviceScaleFactor: 0, mobile: false };
    this.opened.then(({ session }) => session.tell('Emulation.setDeviceMetricsOverride', size)).catch(() => {});
  }

  close() {
    this.opened.then(({ targetId }) => browser().tell('Target.closeTarget', { targetId })).catch(() => {});
  }

  #end() {
    if (this.#isClosed) return;
    this.#isClosed = true;
    openPages.splice(openPages.indexOf(this), 1);
  }
}

export interface Guest {
  name: string;
  targetId: string;
}

/**
 * Opens an address that nobody else has, and gives its target as soon as there is one. Only the address counts: a page may
 * come to it before it is laid into the window, and its type is another till then.
 */
function targetOnceThere(address: string, open: (address: string) => Promise<unknown>): Promise<string> {
  return new Promise((resolve, reject) => {
    const look = ({ targetInfo: { url, targetId } }: { targetInfo: { url: string; targetId: string } }) => {
      if (url !== address) return;
      for (const stop of stops) stop();
      resolve(targetId);
    };
    const stops = [
      browser().on('Target.targetCreated', look),
      browser().on('Target.targetInfoChanged', look),
      browser().onEnd(() => reject(new Error('The browser has gone.'))),
    ];
    open(address).catch(reject);
  });
}
