import type { Session as ProtocolSession } from './chromium/connection.ts';
import type { GivenFile, ToPage } from './page/preloadWorld.ts';
import { toApplicationAddress } from './schemes.ts';
import { structuredText } from './structuredText.ts';

const text = structuredText();

/** The place in a page's document from which a preload script speaks. */
export interface PreloadContext {
  session: ProtocolSession;
  id: number;
}

/** One frame of a page. It stays the same object over navigations. */
export class WebFrameMain {
  /** For the stand-in itself. */
  id: string;
  readonly frameTreeNodeId: number;
  readonly #receive: string;
  #parent: WebFrameMain | null;
  #context: PreloadContext | null = null;
  #outgoing: string[] = [];
  #gone = false;
  name = '';
  url = '';

  constructor(id: string, number: number, parent: WebFrameMain | null, receive: string) {
    this.id = id;
    this.frameTreeNodeId = number;
    this.#parent = parent;
    this.#receive = receive;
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

  /** Lost, as in Electron, when the document has no preload script. */
  send(channel: string, ...args: unknown[]) {
    this.tell({ type: 'event', channel, args });
  }

  /** An answer goes only to the document that asked, which may have gone. */
  tell(message: ToPage, to: PreloadContext | null = this.#context) {
    const line = text.write(message);
    if (!to || to !== this.#context) return;
    this.#outgoing.push(line);
    if (this.#outgoing.length === 1) queueMicrotask(() => this.#flush());
  }

  /** What was said within one turn travels together. */
  #flush() {
    const lines = this.#outgoing;
    this.#outgoing = [];
    const context = this.#context;
    if (!context) return;
    context.session.tell('Runtime.callFunctionOn', {
      functionDeclaration: `function(...lines) { for (const line of lines) ${this.#receive}(line) }`,
      executionContextId: context.id,
      arguments: lines.map(value => ({ value })),
    });
  }

  /** For the stand-in itself: the paths behind files that the page is about to get. */
  async announceFiles(files: GivenFile[]) {
    const context = this.#context;
    if (!context) return;
    await context.session.send('Runtime.callFunctionOn', {
      functionDeclaration: `function(files) { ${this.#receive}Files(files) }`,
      executionContextId: context.id,
      arguments: [{ value: files }],
    });
  }

  get context(): PreloadContext | null {
    return this.#context;
  }

  enter(context: PreloadContext | null) {
    this.#context = context;
    this.#outgoing = [];
  }

  navigated(browserUrl: string, name: string | undefined) {
    this.url = toApplicationAddress(browserUrl);
    this.name = name ?? '';
  }

  end() {
    this.#gone = true;
    this.enter(null);
  }
}
