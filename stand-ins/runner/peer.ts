/** One connection of the Runner's socket, as both sides use it: each may ask, and each answers. */
import type { Socket } from 'node:net';
import {
  type RpcId,
  readRpcMessage,
  rpcMethodNotFound,
  rpcNotification,
  rpcRefusal,
  rpcRequest,
  rpcResult,
} from '../../shared/jsonRpc.ts';
import { LineFramer } from '../../shared/lineFramer.ts';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import { Refusal } from './runner.ts';

const MAX_LINE_BYTES = 32 * 1024 * 1024;
const ASK_TIMEOUT_MS = 30_000;

interface Waiting {
  done(result: unknown): void;
  failed(error: Refusal): void;
  timer: NodeJS.Timeout;
}

export type Peer = ReturnType<typeof createPeer>;

export interface PeerOptions {
  /** A `Refusal` with the code `method_not_found` is the protocol's own answer. */
  answer(method: string, params: JsonRecord, afterwards: (work: () => void) => void): unknown;
  /** Whether what arrives is left unread. */
  isDeaf(): boolean;
  closed(): void;
}

export function createPeer(socket: Socket, { answer, isDeaf, closed }: PeerOptions) {
  const framer = new LineFramer(MAX_LINE_BYTES);
  const waiting = new Map<RpcId, Waiting>();
  let nextId = 1;

  async function respond(id: RpcId, method: string, params: JsonRecord) {
    const later: (() => void)[] = [];
    try {
      socket.write(rpcResult(id, await answer(method, params, work => later.push(work))));
      for (const work of later) work();
    } catch (error) {
      const code = error instanceof Refusal ? error.code : 'runner_failed';
      if (!(error instanceof Refusal)) console.error(error);
      const details = error instanceof Refusal ? error.details : undefined;
      socket.write(code === 'method_not_found' ? rpcMethodNotFound(id) : rpcRefusal(id, code, details && { details }));
    }
  }

  function take(line: string) {
    const message = readRpcMessage(line);
    if (!message) return;
    if (message.kind === 'request' || message.kind === 'notification') {
      const params = isRecord(message.params) ? message.params : {};
      if (message.kind === 'request') void respond(message.id, message.method, params);
      else void Promise.resolve(answer(message.method, params, work => work())).catch(() => {});
      return;
    }
    const held = waiting.get(message.id);
    waiting.delete(message.id);
    clearTimeout(held?.timer);
    if (message.kind === 'result') held?.done(message.result);
    else held?.failed(new Refusal(message.error.reason ?? 'host_request_failed'));
  }

  socket.on('data', chunk => {
    if (isDeaf()) return;
    for (const line of framer.push(chunk)) take(line);
  });
  socket.on('error', () => {});
  socket.on('close', () => {
    for (const { failed, timer } of waiting.values()) {
      clearTimeout(timer);
      failed(new Refusal('host_disconnected'));
    }
    waiting.clear();
    closed();
  });

  return {
    notify: (method: string, params: JsonRecord) => void socket.write(rpcNotification(method, params)),
    ask(method: string, params: JsonRecord, timeoutMs = ASK_TIMEOUT_MS): Promise<unknown> {
      const id = nextId++;
      return new Promise((done, failed) => {
        const timer = setTimeout(() => {
          waiting.delete(id);
          failed(new Refusal('host_timeout'));
        }, timeoutMs);
        timer.unref();
        waiting.set(id, { done, failed, timer });
        socket.write(rpcRequest(id, method, params));
      });
    },
    /** Ends in the middle of a line. */
    breakOff(bytes: number) {
      socket.write(`{"jsonrpc":"2.0","result":"${'x'.repeat(bytes)}`, () => socket.destroy());
    },
  };
}
