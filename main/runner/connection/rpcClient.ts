/** The application's end of the Runner's socket: a JSON-RPC message a line, in both directions. */
import { connect as connectSocket, type Socket } from 'node:net';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import {
  type RpcError,
  type RpcId,
  readRpcMessage,
  rpcMethodNotFound,
  rpcNotification,
  rpcRefusal,
  rpcRequest,
  rpcResult,
} from '../../../shared/jsonRpc.ts';
import { LineFramer } from '../../../shared/lineFramer.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { noteLoss } from '../../shared/platform/lostAnswers.ts';
import { codeOfFailure } from './hostError.ts';

export const LOCAL_RUNNER_RPC_LIMITS = Object.freeze({
  /** One line carries a relayed body of up to 12 MiB with what goes around it. */
  maxLineBytes: 16 * 1024 * 1024,
  connectTimeoutMs: 3_000,
  requestTimeoutMs: 15_000,
  maxPendingRequests: 256,
});

export type RunnerCloseReason =
  'socket_error' | 'socket_closed' | 'closed_by_host' | 'socket_write_failed' | 'frame_too_large';

/** Why the Runner did not answer, or what it refused with. */
export class LocalRunnerRpcError extends Error {
  override readonly name = 'LocalRunnerRpcError';
  readonly code: string;
  /** The protocol's own number; null when no error was answered. */
  readonly rpcCode: number | null;
  /** What the Runner attached, as it came. */
  readonly data: unknown;

  constructor(code: string, message: string, { rpcCode = null, data = null }: Partial<RpcError> = {}) {
    super(message);
    this.code = code;
    this.rpcCode = rpcCode;
    this.data = data;
  }
}

/** The Runner may have done it all the same. */
const UNANSWERED: ReadonlySet<string> = new Set(['runner_request_timeout', 'runner_disconnected']);
export const isUnanswered = (error: unknown): boolean =>
  error instanceof LocalRunnerRpcError && UNANSWERED.has(error.code);
const ONLY_READS =
  /\.(?:diff|forRoot|get|health|hello|inventory|list|manifest|preview|probe|query|read|scan|search|status)$/;

export interface RpcClientOptions {
  socketPath: string;
  /** Answers the Runner's own requests. Of a failure only its `code` goes back. */
  onRequest?(method: string, params: unknown): Promise<unknown>;
  onNotification?(method: string, params: unknown): void;
  onClose?(reason: RunnerCloseReason): void;
  connectTimeoutMs?: number;
  requestTimeoutMs?: number;
  maxLineBytes?: number;
  createConnection?(path: string): Socket;
  clock?: Clock;
}

export interface RequestOptions {
  timeoutMs?: number;
  /** An administrator's prompt on the Runner's side may stay open for as long as the person wants. */
  waitForAdministrator?: boolean;
  /** What the Runner answered after the time limit: it has done it all the same. */
  onLate?(result: unknown): void;
}

interface Pending {
  method: string;
  complete(result: unknown): void;
  fail(error: LocalRunnerRpcError): void;
  stopTimer(): void;
}

export class LocalRunnerRpcClient {
  readonly #socket: Socket;
  readonly #options: RpcClientOptions;
  readonly #framer: LineFramer;
  readonly #pending = new Map<RpcId, Pending>();
  #nextId = 1;
  #closed = false;

  static connect(options: RpcClientOptions): Promise<LocalRunnerRpcClient> {
    const { socketPath, createConnection = connectSocket, clock = systemClock } = options;
    return new Promise((resolve, reject) => {
      const socket = createConnection(socketPath);
      const stopTimer = clock.after(options.connectTimeoutMs ?? LOCAL_RUNNER_RPC_LIMITS.connectTimeoutMs, () => {
        socket.destroy();
        reject(
          new LocalRunnerRpcError('runner_connect_timeout', 'The Local Runner did not accept the connection in time.'),
        );
      });
      const refused = (error: NodeJS.ErrnoException) => {
        stopTimer();
        const nobody = error.code === 'ENOENT' || error.code === 'ECONNREFUSED';
        const code = nobody ? 'runner_not_listening' : 'runner_connect_failed';
        reject(new LocalRunnerRpcError(code, 'The Local Runner socket is not reachable.'));
      };
      socket.on('error', refused);
      socket.once('connect', () => {
        stopTimer();
        const client = new LocalRunnerRpcClient(socket, options);
        socket.off('error', refused);
        resolve(client);
      });
    });
  }

  private constructor(socket: Socket, options: RpcClientOptions) {
    this.#socket = socket;
    this.#options = options;
    this.#framer = new LineFramer(options.maxLineBytes ?? LOCAL_RUNNER_RPC_LIMITS.maxLineBytes);
    socket.on('data', chunk => this.#read(chunk));
    socket.on('error', () => this.#end('socket_error'));
    socket.on('close', () => this.#end('socket_closed'));
  }

  get closed(): boolean {
    return this.#closed;
  }

  async request(method: string, params: unknown = {}, options: RequestOptions = {}): Promise<unknown> {
    const wasOpen = !this.#closed;
    try {
      return await this.#ask(method, params, options);
    } catch (error) {
      if (wasOpen && isUnanswered(error) && !ONLY_READS.test(method)) noteLoss();
      throw error;
    }
  }

  #ask(method: string, params: unknown, options: RequestOptions): Promise<unknown> {
    return new Promise((complete, fail) => {
      if (this.#closed) {
        return fail(new LocalRunnerRpcError('runner_disconnected', 'The Local Runner connection is closed.'));
      }
      if (this.#pending.size >= LOCAL_RUNNER_RPC_LIMITS.maxPendingRequests) {
        return fail(new LocalRunnerRpcError('runner_busy', 'Too many Local Runner requests are pending.'));
      }
      const id = this.#nextId++;
      const stopTimer = waitsForAdministrator(method, params, options)
        ? () => {}
        : this.#clock.after(this.#timeoutMs(options), () => {
            const { onLate: complete } = options;
            if (complete) this.#pending.set(id, { method, complete, fail() {}, stopTimer() {} });
            else this.#pending.delete(id);
            fail(new LocalRunnerRpcError('runner_request_timeout', `Local Runner did not answer ${method} in time.`));
          });
      this.#pending.set(id, { method, complete, fail, stopTimer });
      this.#write(rpcRequest(id, method, params));
    });
  }

  notify(method: string, params: unknown = {}): void {
    if (!this.#closed) this.#write(rpcNotification(method, params));
  }

  /** What was written before still reaches the Runner. */
  close(): void {
    if (this.#closed) return;
    // A Runner that hangs never ends its side.
    this.#socket.end(() => this.#socket.destroy());
    this.#socket.unref();
    this.#end('closed_by_host');
  }

  get #clock() {
    return this.#options.clock ?? systemClock;
  }

  #timeoutMs({ timeoutMs }: RequestOptions) {
    return timeoutMs ?? this.#options.requestTimeoutMs ?? LOCAL_RUNNER_RPC_LIMITS.requestTimeoutMs;
  }

  #write(line: string) {
    try {
      this.#socket.write(line);
    } catch {
      this.#end('socket_write_failed');
    }
  }

  #read(chunk: Uint8Array) {
    for (const line of this.#framer.push(chunk)) {
      // What a line did may have ended the connection.
      if (this.#closed) return;
      this.#take(line);
    }
    if (!this.#framer.isTooLong) return;
    this.#socket.destroy();
    this.#end('frame_too_large');
  }

  #take(line: string) {
    const message = readRpcMessage(line);
    if (message?.kind === 'request') void this.#answer(message.id, message.method, message.params);
    else if (message?.kind === 'notification') this.#options.onNotification?.(message.method, message.params);
    else if (message) {
      const waiting = this.#pending.get(message.id);
      this.#pending.delete(message.id);
      waiting?.stopTimer();
      if (message.kind === 'result') waiting?.complete(message.result);
      else waiting?.fail(refusalOf(message.error));
    }
  }

  async #answer(id: RpcId, method: string, params: unknown) {
    let line: string;
    try {
      const { onRequest } = this.#options;
      line = onRequest ? rpcResult(id, await onRequest(method, params)) : rpcMethodNotFound(id);
    } catch (error) {
      const code = codeOfFailure(error, 'host_request_failed');
      line = code === 'host_method_unsupported' ? rpcMethodNotFound(id) : rpcRefusal(id, code);
    }
    if (!this.#closed) this.#write(line);
  }

  #end(reason: RunnerCloseReason) {
    if (this.#closed) return;
    this.#closed = true;
    const lost = [...this.#pending.values()];
    this.#pending.clear();
    for (const { method, stopTimer, fail } of lost) {
      stopTimer();
      fail(new LocalRunnerRpcError('runner_disconnected', `Local Runner closed during ${method}.`));
    }
    this.#options.onClose?.(reason);
  }
}

function refusalOf(error: RpcError): LocalRunnerRpcError {
  const code = error.rpcCode === -32601 ? 'runner_method_unsupported' : (error.reason ?? 'runner_request_failed');
  return new LocalRunnerRpcError(code, error.message || code, error);
}

const waitsForAdministrator = (method: string, params: unknown, { waitForAdministrator }: RequestOptions) =>
  waitForAdministrator === true &&
  method === 'process.run' &&
  isRecord(params) &&
  own(params, 'privilegedChatCommands') === true &&
  own(params, 'purpose') === 'desktop_step';
