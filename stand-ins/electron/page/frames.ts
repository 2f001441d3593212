import type { Session as ProtocolSession } from '../chromium/connection.ts';
import { toApplicationAddress } from '../session/schemes.ts';
import { evaluate } from './pageScripts.ts';
import type { PreloadLine } from './preloadLine.ts';

/** One frame of a page. It stays the same object over navigations. */
export class WebFrameMain {
  /** For the stand-in itself. */
  id: string;
  readonly frameTreeNodeId: number;
  #parent: WebFrameMain | null;
  /** For the stand-in itself: the preload script of the present document. */
  line: PreloadLine | null = null;
  /** For the stand-in itself: where the page's own scripts run in it. */
  world: { session: ProtocolSession; id: number } | null = null;
  #gone = false;
  name = '';
  url = '';

  constructor(id: string, number: number, parent: WebFrameMain | null) {
    this.id = id;
    this.frameTreeNodeId = number;
    this.#parent = parent;
  }

  get parent(): WebFrameMain | null {
    return this.#parent;
  }

  get top(): WebFrameMain | null {
    return this.#parent ? this.#parent.top : this;
  }

  get origin(): string {
    const { protocol, host, origin } = URL.parse(this.url) ?? { protocol: '', host: '', origin: 'null' };
    // Node gives private schemes no origin, the platform does.
    return origin === 'null' && host ? `${protocol}//${host}` : origin;
  }

  get detached(): boolean {
    return this.#gone;
  }

  isDestroyed(): boolean {
    return this.#gone;
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    if (!this.world) throw new Error('Render frame was disposed before WebFrameMain could be accessed');
    return evaluate(this.world.session, code, userGesture, this.world.id);
  }

  /** Lost, as in Electron, when the document has no preload script. */
  send(channel: string, ...args: unknown[]) {
    this.line?.tell({ type: 'event', channel, args });
  }

  navigated(browserUrl: string, name: string | undefined) {
    this.url = toApplicationAddress(browserUrl);
    this.name = name ?? '';
  }

  end() {
    this.#gone = true;
    this.line = null;
    this.world = null;
  }
}
