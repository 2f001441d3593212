/** JSON-RPC 2.0, a message a line, as two programs speak it that may both ask. */
import { parsedJson } from './json.ts';
import { isRecord, type JsonRecord } from './reading/read.ts';

export type RpcId = number | string;

export type RpcMessage =
  | { readonly kind: 'request'; readonly id: RpcId; readonly method: string; readonly params: unknown }
  | { readonly kind: 'notification'; readonly method: string; readonly params: unknown }
  | { readonly kind: 'result'; readonly id: RpcId; readonly result: unknown }
  | { readonly kind: 'error'; readonly id: RpcId; readonly error: RpcError };

export interface RpcError {
  /** The number of the protocol, such as `RPC_METHOD_NOT_FOUND`. */
  readonly rpcCode: number | null;
  /** The product's own code for what went wrong, when the answer carries a well-formed one. */
  readonly reason: string | null;
  /** At most 500 characters; empty when the answer says nothing. */
  readonly message: string;
  /** Any JSON value, as it came. */
  readonly data: unknown;
}

const RPC_METHOD_NOT_FOUND = -32601;
const RPC_HANDLER_FAILED = -32000;

export const isReasonCode = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9_.:-]{1,96}$/.test(value);

const isId = (value: unknown): value is RpcId => typeof value === 'number' || typeof value === 'string';

/** The message of a line, or null when it is none. */
export function readRpcMessage(line: string): RpcMessage | null {
  const message = parsedJson(line);
  if (!isRecord(message)) return null;
  const { id, method, params, error } = message;
  if (typeof method === 'string') {
    return isId(id) ? { kind: 'request', id, method, params } : { kind: 'notification', method, params };
  }
  if (!isId(id)) return null;
  return isRecord(error)
    ? { kind: 'error', id, error: readError(error) }
    : { kind: 'result', id, result: message['result'] };
}

function readError({ code, message, data = null }: JsonRecord): RpcError {
  const reason = isRecord(data) ? data['code'] : null;
  return {
    rpcCode: typeof code === 'number' ? code : null,
    reason: isReasonCode(reason) ? reason : null,
    message: typeof message === 'string' ? message.slice(0, 500) : '',
    data,
  };
}

const line = (members: JsonRecord) => `${JSON.stringify({ jsonrpc: '2.0', ...members })}\n`;

export const rpcRequest = (id: RpcId, method: string, params: unknown = {}): string => line({ id, method, params });
export const rpcNotification = (method: string, params: unknown = {}): string => line({ method, params });
export const rpcResult = (id: RpcId, result: unknown): string => line({ id, result: result ?? null });
export const rpcMethodNotFound = (id: RpcId): string =>
  line({ id, error: { code: RPC_METHOD_NOT_FOUND, message: 'Method not found' } });
/** A refusal names its reason and nothing else: neither message nor stack leaves this process. */
export const rpcRefusal = (id: RpcId, reason: string, data?: JsonRecord): string =>
  line({ id, error: { code: RPC_HANDLER_FAILED, message: reason, data: { ...data, code: reason } } });
