import { EventEmitter } from 'node:events';

/** One call of a native surface, with its arguments as plain data. */
export interface RecordedCall {
  /** Counts up over all calls of this process. */
  number: number;
  /** For example `dialog.showMessageBox`. */
  member: string;
  args: unknown[];
}

const KEPT_CALLS = 5000;
const calls: RecordedCall[] = [];
const arrivals = new EventEmitter().setMaxListeners(0);
let count = 0;

export function record(member: string, ...args: unknown[]): RecordedCall {
  const call = { number: ++count, member, args: args.map(value => plain(value)) };
  calls.push(call);
  if (calls.length > KEPT_CALLS) calls.shift();
  arrivals.emit('call', call);
  return call;
}

export function onCall(listener: (call: RecordedCall) => void): () => void {
  arrivals.on('call', listener);
  return () => void arrivals.off('call', listener);
}

export const recordedCalls = (member?: string) => calls.filter(call => !member || call.member === member);

export function forgetCalls() {
  calls.length = 0;
}

/** The first call of this member that came after call number `after`, also one that came already. */
export function nextCall(member: string, after = 0, withinMs = 30_000): Promise<RecordedCall> {
  return new Promise((resolve, reject) => {
    const look = () => {
      const call = calls.find(one => one.member === member && one.number > after);
      if (!call) return;
      end();
      resolve(call);
    };
    const timer = setTimeout(() => {
      end();
      reject(new Error(`${member} was not called within ${withinMs} ms.`));
    }, withinMs);
    const end = () => {
      clearTimeout(timer);
      arrivals.off('call', look);
    };
    arrivals.on('call', look);
    look();
  });
}

/** What can be sent to another process and compared in a test: no functions, bytes or live objects. */
function plain(value: unknown, depth = 0): unknown {
  if (typeof value === 'function' || typeof value === 'symbol' || depth > 12) return undefined;
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(entry => plain(entry, depth + 1));
  if (ArrayBuffer.isView(value)) return { byteLength: value.byteLength };
  if (value instanceof AbortSignal) return { aborted: value.aborted };
  if ('getSize' in value && typeof value.getSize === 'function') return value.getSize();
  if (value instanceof EventEmitter) return 'id' in value ? { id: value.id } : {};
  const entries = Object.entries(value).map(([key, entry]) => [key, plain(entry, depth + 1)] as const);
  return Object.fromEntries(entries.filter(([, entry]) => entry !== undefined));
}
