import type { Command, Session as ProtocolSession } from '../chromium/connection.ts';
import { browser, connection } from '../chromium/running.ts';
import { Emitter, type PlatformEvent, platformEvent } from '../session/emitter.ts';
import type { Drawing } from './sight.ts';

export interface DebuggerEvents {
  message: [event: PlatformEvent, method: string, params: unknown, sessionId: string];
  detach: [event: PlatformEvent, reason: string];
}

/** What the protocol client needs of its page. */
export interface DebuggedPage {
  opened(): Promise<unknown>;
  targetId(): string;
  reload(ignoreCache: boolean): void;
  /** Before the page gets a key: false when the application keeps it. */
  passesKey(event: Record<string, unknown>): boolean;
  announceFiles(paths: string[]): Promise<unknown>;
  /** What is typed goes to the page that has the keys, so they are lent to this one. */
  typeInto<T>(event: Record<string, unknown>, type: () => Promise<T>): Promise<T>;
  drawing: Drawing;
}

/** The browser's own protocol, in a conversation of the application's, beside that of the stand-in. */
export class Debugger extends Emitter<DebuggerEvents> {
  readonly #page: DebuggedPage;
  #session: Promise<ProtocolSession> | null = null;

  constructor(page: DebuggedPage) {
    super();
    this.#page = page;
  }

  attach(_protocolVersion?: string) {
    if (this.#session) throw new Error('Debugger is already attached to the target');
    const session = this.#open();
    this.#session = session;
    session.catch(() => this.#ended(session));
  }

  async #open(): Promise<ProtocolSession> {
    await this.#page.opened();
    const targetId = this.#page.targetId();
    const { sessionId } = await browser().send('Target.attachToTarget', { targetId, flatten: true });
    const session = connection().session(sessionId);
    session.onEnd(() => this.#ended(this.#session));
    this.#forward(session, '');
    return session;
  }

  /** The page may have frames and workers with conversations of their own. */
  #forward(session: ProtocolSession, sessionId: string) {
    session.onAny((method, params) => {
      if (method === 'Target.attachedToTarget') {
        const inner = (params as { sessionId: string }).sessionId;
        this.#forward(connection().session(inner), inner);
      }
      if (method === 'Page.screencastFrame' && !this.#page.drawing.isOn) {
        const { sessionId: frame } = params as { sessionId: number };
        return session.tell('Page.screencastFrameAck', { sessionId: frame });
      }
      this.emit('message', platformEvent(), method, params, sessionId);
    });
  }

  #ended(session: Promise<ProtocolSession> | null) {
    if (!session || this.#session !== session) return;
    this.#session = null;
    this.#page.drawing.emulatesFocus = false;
    this.emit('detach', platformEvent(), 'target closed');
  }

  detach() {
    const session = this.#session;
    this.#session = null;
    this.#page.drawing.emulatesFocus = false;
    session?.then(({ id }) => id && browser().tell('Target.detachFromTarget', { sessionId: id })).catch(() => {});
  }

  isAttached = () => this.#session !== null;

  async sendCommand(method: string, params: Record<string, unknown> = {}, sessionId?: string): Promise<unknown> {
    if (!this.#session) throw new Error('No target available');
    const session = await this.#session;
    // It would end every conversation with a page that is laid into a window.
    if (method === 'Page.reload' && !sessionId) {
      this.#page.reload(params.ignoreCache === true);
      return {};
    }
    if (method === 'Input.dispatchKeyEvent' && !this.#page.passesKey(params)) return {};
    if (method === 'DOM.setFileInputFiles') await this.#page.announceFiles(params.files as string[]);
    const to = sessionId ? connection().session(sessionId) : session;
    const { drawing } = this.#page;
    if (method === 'Emulation.setFocusEmulationEnabled') drawing.emulatesFocus = params.enabled === true;
    await drawing.admit(session, method, params);
    const send = () => to.send(method as Command, params as never);
    // A press gives a page the keys as well.
    return method.startsWith('Input.') ? this.#page.typeInto(params, send) : send();
  }
}
