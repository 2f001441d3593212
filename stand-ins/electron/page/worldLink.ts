/**
 * Carries values, calls and promises at once between the two worlds of a page: the one of the page's own scripts
 * and the isolated one of the preload script. DOM events cross that border synchronously, and their details are
 * cloned on the way. Each side runs this function, as source text, before any script of the page.
 */
export function worldLink(secret: string, side: 'page' | 'preload') {
  type Passed =
    | { kind: 'data'; value: unknown }
    | { kind: 'list'; entries: Passed[] }
    | { kind: 'record'; entries: [string, Passed][] }
    | { kind: 'function' | 'promise'; id: number }
    | { kind: 'error'; message: string };
  type Signal =
    | { type: 'expose'; key: string; value: Passed }
    | { type: 'call'; id: number; args: Passed[] }
    | { type: 'settle'; id: number; failed: boolean; value: Passed }
    | { type: 'answer'; failed: boolean; value: Passed }
    | { type: 'forget'; id: number };
  type Callable = (...args: unknown[]) => unknown;

  // The page may replace these later, and would then hear what passes.
  const { CustomEvent } = globalThis;
  // The window of a page that has gone leads to the one that came, and its signals would reach that.
  const line = document;
  const dispatch = EventTarget.prototype.dispatchEvent.bind(line);
  const detailOf = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')!.get!;
  const [inbox, outbox] = side === 'page' ? [`${secret}<`, `${secret}>`] : [`${secret}>`, `${secret}<`];

  let lastId = 0;
  let answer: (Signal & { type: 'answer' }) | null = null;
  const functions = new Map<number, Callable>();
  const promises = new Map<number, { resolve(value: unknown): void; reject(error: unknown): void }>();
  const send = (signal: Signal) => dispatch(new CustomEvent(outbox, { detail: signal }));
  const unused = new FinalizationRegistry<number>(id => send({ type: 'forget', id }));

  const isPlain = (value: object) => Object.prototype.toString.call(value) === '[object Object]';

  /** Most values are data all the way down and cross in one piece. */
  function isData(value: unknown, depth: number): boolean {
    if (typeof value === 'function') return false;
    if (typeof value !== 'object' || value === null || depth > 1000) return true;
    if (value instanceof Promise || value instanceof Error) return false;
    if (Array.isArray(value)) return value.every(entry => isData(entry, depth + 1));
    return !isPlain(value) || Object.values(value).every(entry => isData(entry, depth + 1));
  }

  function pass(value: unknown): Passed {
    if (isData(value, 0)) return { kind: 'data', value };
    if (typeof value === 'function') {
      functions.set(++lastId, value as Callable);
      return { kind: 'function', id: lastId };
    }
    if (value instanceof Promise) {
      const id = ++lastId;
      value.then(
        result => send({ type: 'settle', id, failed: false, value: pass(result) }),
        error => send({ type: 'settle', id, failed: true, value: pass(error) }),
      );
      return { kind: 'promise', id };
    }
    if (value instanceof Error) return { kind: 'error', message: `${value.message}` };
    if (Array.isArray(value)) return { kind: 'list', entries: value.map(pass) };
    return { kind: 'record', entries: Object.entries(value as object).map(([key, entry]) => [key, pass(entry)]) };
  }

  function take(passed: Passed): unknown {
    switch (passed.kind) {
      case 'data':
        return passed.value;
      case 'error':
        return new Error(passed.message);
      case 'list':
        return passed.entries.map(take);
      case 'record': {
        const record: Record<string, unknown> = {};
        for (const [key, entry] of passed.entries) record[key] = take(entry);
        return record;
      }
      case 'function': {
        const proxy = (...args: unknown[]) => call(passed.id, args);
        unused.register(proxy, passed.id);
        return proxy;
      }
      case 'promise':
        return new Promise((resolve, reject) => promises.set(passed.id, { resolve, reject }));
    }
  }

  function ask(signal: Signal): unknown {
    answer = null;
    send(signal);
    // The other side heard nothing when the details of the event could not be cloned.
    if (!answer) throw new Error('An object could not be cloned.');
    const { failed, value } = answer as Signal & { type: 'answer' };
    if (failed) throw take(value);
    return take(value);
  }

  const call = (id: number, args: unknown[]) => ask({ type: 'call', id, args: args.map(pass) });

  line.addEventListener(inbox, event => {
    const signal = detailOf.call(event) as Signal | null;
    if (!signal) return;
    if (signal.type === 'answer') answer = signal;
    else if (signal.type === 'forget') functions.delete(signal.id);
    else if (signal.type === 'call') {
      let reply: Signal;
      try {
        reply = { type: 'answer', failed: false, value: pass(functions.get(signal.id)!(...signal.args.map(take))) };
      } catch (error) {
        reply = { type: 'answer', failed: true, value: pass(error) };
      }
      send(reply);
    } else if (signal.type === 'settle') {
      const waiting = promises.get(signal.id);
      promises.delete(signal.id);
      if (signal.failed) waiting?.reject(take(signal.value));
      else waiting?.resolve(take(signal.value));
    } else {
      if (Object.hasOwn(window, signal.key)) {
        const message = 'Cannot bind an API on top of an existing property on the window object';
        return send({ type: 'answer', failed: true, value: { kind: 'error', message } });
      }
      const value = freeze(take(signal.value));
      Object.defineProperty(window, signal.key, { value, enumerable: true, writable: false, configurable: false });
      send({ type: 'answer', failed: false, value: { kind: 'data', value: undefined } });
    }
  });

  function freeze(value: unknown): unknown {
    if (typeof value === 'object' && value !== null && (Array.isArray(value) || isPlain(value))) {
      Object.values(value).forEach(freeze);
      Object.freeze(value);
    }
    return value;
  }

  return { expose: (key: string, value: unknown) => void ask({ type: 'expose', key, value: pass(value) }) };
}
