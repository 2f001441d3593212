import type { Readable, Writable } from 'node:stream';
import type ProtocolMapping from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

export type Command = keyof Commands;
export type Parameters<C extends Command> = Commands[C]['paramsType'];
export type Answer<C extends Command> = Commands[C]['returnType'];
export type EventOf<E extends keyof Events> = Events[E][0];

/** The browser refused a command, or the line ended before it answered. */
export class ProtocolError extends Error {
  override name = 'ProtocolError';
  readonly method: string;
  readonly ended: boolean;
  constructor(method: string, message: string, ended = false) {
    super(`${method}: ${message}`);
    this.method = method;
    this.ended = ended;
  }
}

interface Pending {
  method: string;
  session: Session;
  resolve(value: unknown): void;
  reject(error: ProtocolError): void;
}

interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string; data?: string };
  sessionId?: string;
}

/** One conversation with the browser, or with one page of it. */
export class Session {
  readonly id: string | undefined;
  #connection: Connection;
  #listeners = new Map<string, Set<(params: never) => void>>();
  #listensToAll = new Set<(method: string, params: unknown) => void>();
  #ends = new Set<() => void>();
  ended = false;

  constructor(connection: Connection, id: string | undefined) {
    this.#connection = connection;
    this.id = id;
  }

  send<C extends Command>(method: C, ...params: Parameters<C>): Promise<Answer<C>> {
    return this.#connection.call(this, method, params[0]) as Promise<Answer<C>>;
  }

  /** The same with a `body`. A long one does not hold the application while it is written. */
  sendBody<C extends Command>(method: C, params: Parameters<C>[0], body: readonly Uint8Array[]): Promise<Answer<C>> {
    const isLong = body.reduce((sum, { length }) => sum + length, 0) > PIECE;
    const whole = { ...(params as object), body: isLong ? '' : Buffer.concat(body).toString('base64') };
    return this.#connection.call(this, method, whole, isLong ? body : undefined) as Promise<Answer<C>>;
  }

  /** For commands whose failure only means that the page or the browser has gone in the meantime. */
  tell<C extends Command>(method: C, ...params: Parameters<C>): void {
    this.#connection.call(this, method, params[0]).catch(() => {});
  }

  on<E extends keyof Events>(event: E, listener: (params: EventOf<E>) => void): () => void {
    let set = this.#listeners.get(event);
    if (!set) this.#listeners.set(event, (set = new Set()));
    set.add(listener);
    return () => void set.delete(listener);
  }

  /** Hears every event, after those who asked for it by name. */
  onAny(listener: (method: string, params: unknown) => void): void {
    this.#listensToAll.add(listener);
  }

  once<E extends keyof Events>(event: E): Promise<EventOf<E>> {
    return new Promise((resolve, reject) => {
      const stopEnd = this.onEnd(() => reject(new ProtocolError(event, 'the session ended', true)));
      const stop = this.on(event, params => {
        stop();
        stopEnd();
        resolve(params);
      });
    });
  }

  onEnd(listener: () => void): () => void {
    if (this.ended) {
      listener();
      return () => {};
    }
    this.#ends.add(listener);
    return () => void this.#ends.delete(listener);
  }

  /** Called by the connection only. */
  receive(method: string, params: unknown): void {
    const whole = [...this.#listensToAll].map(listener => () => listener(method, params));
    for (const listener of [...(this.#listeners.get(method) ?? []), ...whole]) {
      try {
        listener(params as never);
      } catch (error) {
        // A fault of the application must surface, but not tear the line in the middle of a chunk.
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }

  /** Called by the connection only. */
  end(): void {
    if (this.ended) return;
    this.ended = true;
    const ends = [...this.#ends];
    this.#ends.clear();
    for (const listener of ends) listener();
    this.#listeners.clear();
    this.#listensToAll.clear();
  }
}

const PIECE = 128 * 1024;

/** As one text, piece by piece: only the last one may be filled up. */
function* base64Of(body: readonly Uint8Array[]): Generator<string> {
  let rest = Buffer.alloc(0);
  for (const bytes of body) {
    for (let at = 0; at < bytes.length; at += PIECE) {
      const piece = Buffer.concat([rest, bytes.subarray(at, at + PIECE)]);
      const whole = piece.length - (piece.length % 3);
      yield piece.toString('base64', 0, whole);
      rest = piece.subarray(whole);
    }
  }
  yield rest.toString('base64');
}

/** The debugging pipe: messages of JSON, each closed by a zero byte. */
export class Connection {
  readonly browser: Session;
  #output: Writable;
  #pending = new Map<number, Pending>();
  #sessions = new Map<string, Session>();
  #lastId = 0;
  #parts: Buffer[] = [];
  /** What waits for the end of a long message. */
  #behind: (() => void)[] | null = null;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    this.browser = new Session(this, undefined);
    input.on('data', (chunk: Buffer) => this.#read(chunk));
    input.on('close', () => this.end());
    input.on('error', () => this.end());
    output.on('error', () => this.end());
  }

  session(id: string): Session {
    let session = this.#sessions.get(id);
    if (!session) this.#sessions.set(id, (session = new Session(this, id)));
    return session;
  }

  call(session: Session, method: string, params: unknown, body?: readonly Uint8Array[]): Promise<unknown> {
    if (session.ended) return Promise.reject(new ProtocolError(method, 'the session has ended', true));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { method, session, resolve, reject });
      const text = JSON.stringify({ id, method, sessionId: session.id, params });
      if (body) this.#writeLong(text, body);
      else this.#write(`${text}\0`);
    });
  }

  #write(text: string): void {
    if (this.#behind) this.#behind.push(() => this.#write(text));
    else this.#output.write(text);
  }

  /** The message ends with its body, which is still empty. */
  async #writeLong(message: string, body: readonly Uint8Array[]): Promise<void> {
    if (this.#behind) return void this.#behind.push(() => this.#writeLong(message, body));
    this.#behind = [];
    const end = '"}}';
    this.#output.write(message.slice(0, -end.length));
    for (const text of base64Of(body)) {
      this.#output.write(text);
      await new Promise(resolve => setImmediate(resolve));
    }
    this.#output.write(`${end}\0`);
    const behind = this.#behind;
    this.#behind = null;
    for (const write of behind) write();
  }

  /** Every way in which the line can end comes through here. */
  end(): void {
    for (const session of this.#sessions.values()) this.#endSession(session);
    this.#endSession(this.browser);
  }

  #endSession(session: Session): void {
    if (session.id) this.#sessions.delete(session.id);
    for (const [id, call] of this.#pending) {
      if (call.session !== session) continue;
      this.#pending.delete(id);
      call.reject(new ProtocolError(call.method, 'the session ended before the answer came', true));
    }
    session.end();
  }

  #read(chunk: Buffer): void {
    let from = 0;
    for (let at = chunk.indexOf(0); at !== -1; at = chunk.indexOf(0, from)) {
      this.#parts.push(chunk.subarray(from, at));
      const text = (this.#parts.length === 1 ? this.#parts[0]! : Buffer.concat(this.#parts)).toString();
      this.#parts = [];
      from = at + 1;
      this.#receive(JSON.parse(text) as Message);
    }
    if (from < chunk.length) this.#parts.push(chunk.subarray(from));
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const call = this.#pending.get(message.id);
      if (!call) return;
      this.#pending.delete(message.id);
      if (message.error) {
        const { message: text, data } = message.error;
        call.reject(new ProtocolError(call.method, data ? `${text} (${data})` : text));
      } else call.resolve(message.result);
      return;
    }
    if (!message.method) return;
    const session = message.sessionId ? this.#sessions.get(message.sessionId) : this.browser;
    if (message.method === 'Target.attachedToTarget') {
      // Made before anybody can ask, so that none of its first events is lost.
      this.session((message.params as EventOf<'Target.attachedToTarget'>).sessionId);
    }
    session?.receive(message.method, message.params);
    if (message.method === 'Target.detachedFromTarget') {
      const gone = this.#sessions.get((message.params as EventOf<'Target.detachedFromTarget'>).sessionId);
      if (gone) this.#endSession(gone);
    }
  }
}
