/**
 * Values as text, for the line between the main process and the pages, with what a structured clone keeps:
 * undefined, dates, bytes, maps, sets, errors, big numbers, shared and circular references.
 * The function runs in Node and, as source text, in the pages: it may use nothing from outside itself.
 */
export function structuredText() {
  type Tagged = [tag: string, ...rest: unknown[]];
  const isView = ArrayBuffer.isView;
  const views = { Int8Array, Uint8Array, Uint8ClampedArray, Int16Array, Uint16Array, Int32Array, Uint32Array };
  const floats = { Float32Array, Float64Array, BigInt64Array, BigUint64Array, DataView };
  const viewTypes: Record<string, new (buffer: ArrayBuffer) => ArrayBufferView> = { ...views, ...floats };
  const errorTypes: Record<string, ErrorConstructor> = {
    EvalError,
    RangeError,
    ReferenceError,
    SyntaxError,
    TypeError,
    URIError,
  };

  /** What is too long for a line of text travels beside it, where the caller has a way for that. */
  const LONG = 64 * 1024;
  let beside: Uint8Array[] | null = null;
  let besideLength = 0;
  let brought: ArrayBuffer | null = null;

  function bytesOut(bytes: Uint8Array): unknown {
    if (!beside || bytes.byteLength < LONG) return toBase64(bytes);
    beside.push(bytes);
    besideLength += bytes.byteLength;
    return [besideLength - bytes.byteLength, besideLength];
  }

  function bytesIn(written: unknown): ArrayBuffer {
    if (!Array.isArray(written)) return fromBase64(written as string).buffer;
    return brought!.slice(written[0], written[1]);
  }

  function toBase64(bytes: Uint8Array): string {
    if (typeof Buffer === 'function') {
      return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
    }
    return (bytes as Uint8Array & { toBase64(): string }).toBase64();
  }

  function fromBase64(text: string): Uint8Array<ArrayBuffer> {
    if (typeof Buffer === 'function') return new Uint8Array(Buffer.from(text, 'base64'));
    return (Uint8Array as unknown as { fromBase64(text: string): Uint8Array<ArrayBuffer> }).fromBase64(text);
  }

  /** Plain arrays are [0, …]; every other array is a tag with its content, so no value can be taken for another. */
  function write(value: unknown, seen: Map<object, number>): unknown {
    switch (typeof value) {
      case 'string':
      case 'boolean':
        return value;
      case 'number':
        return Number.isFinite(value) && !Object.is(value, -0)
          ? value
          : ['number', Object.is(value, -0) ? '-0' : `${value}`];
      case 'undefined':
        return ['undefined'];
      case 'bigint':
        return ['bigint', `${value}`];
      case 'object':
        break;
      default:
        throw new Error('An object could not be cloned.');
    }
    if (value === null) return null;
    const before = seen.get(value);
    if (before !== undefined) return ['again', before];
    seen.set(value, seen.size);

    if (Array.isArray(value)) {
      const list: unknown[] = [0];
      for (const entry of value) list.push(write(entry, seen));
      return list;
    }
    if (isView(value)) {
      const name = typeof Buffer === 'function' && Buffer.isBuffer(value) ? 'Uint8Array' : value.constructor.name;
      return ['view', name, bytesOut(new Uint8Array(value.buffer, value.byteOffset, value.byteLength))];
    }
    if (value instanceof ArrayBuffer) return ['buffer', bytesOut(new Uint8Array(value))];
    if (value instanceof Date) return ['date', value.getTime()];
    if (value instanceof RegExp) return ['regexp', value.source, value.flags];
    if (value instanceof Map) {
      return ['map', ...[...value].flatMap(([key, entry]) => [write(key, seen), write(entry, seen)])];
    }
    if (value instanceof Set) return ['set', ...[...value].map(entry => write(entry, seen))];
    if (value instanceof Error) return ['error', value.name, value.message, value.stack ?? ''];
    const tag = Object.prototype.toString.call(value);
    if (tag !== '[object Object]' && value.constructor !== Object) throw new Error('An object could not be cloned.');
    const plain: Record<string, unknown> = {};
    for (const key of Object.keys(value)) {
      const entry = write((value as Record<string, unknown>)[key], seen);
      if (key === '__proto__') Object.defineProperty(plain, key, { value: entry, enumerable: true });
      else plain[key] = entry;
    }
    return plain;
  }

  function read(value: unknown, seen: unknown[]): unknown {
    if (typeof value !== 'object' || value === null) return value;
    const keep = <T>(made: T): T => {
      seen.push(made);
      return made;
    };
    if (!Array.isArray(value)) {
      const plain = keep({} as Record<string, unknown>);
      for (const key of Object.keys(value)) {
        const entry = read((value as Record<string, unknown>)[key], seen);
        if (key === '__proto__') {
          Object.defineProperty(plain, key, { value: entry, enumerable: true, writable: true, configurable: true });
        } else plain[key] = entry;
      }
      return plain;
    }
    const [tag, first, second, third] = value as [unknown, never, never, never];
    if (tag === 0) {
      const list = keep([] as unknown[]);
      for (let at = 1; at < value.length; at++) list.push(read(value[at], seen));
      return list;
    }
    switch ((value as Tagged)[0]) {
      case 'undefined':
        return undefined;
      case 'number':
        return Number(first);
      case 'bigint':
        return BigInt(first);
      case 'again':
        return seen[first];
      case 'view':
        return keep(new (viewTypes[first] ?? Uint8Array)(bytesIn(second)));
      case 'buffer':
        return keep(bytesIn(first));
      case 'date':
        return keep(new Date(first ?? Number.NaN));
      case 'regexp':
        return keep(new RegExp(first, second));
      case 'error': {
        const error = keep(new (errorTypes[first] ?? Error)(second));
        Object.defineProperty(error, 'stack', { value: third, configurable: true, writable: true });
        return error;
      }
      case 'set': {
        const set = keep(new Set<unknown>());
        for (const entry of value.slice(1)) set.add(read(entry, seen));
        return set;
      }
      case 'map': {
        const map = keep(new Map<unknown, unknown>());
        for (let at = 1; at < value.length; at += 2) map.set(read(value[at], seen), read(value[at + 1], seen));
        return map;
      }
      default:
        throw new Error(`Unknown tag ${String(tag)}`);
    }
  }

  return {
    /** Puts long bytes into `long`, when it is given, in place of writing them as text. */
    write(value: unknown, long?: Uint8Array[]): string {
      beside = long ?? null;
      besideLength = 0;
      return JSON.stringify(write(value, new Map()));
    },
    /** `long` holds all the long bytes, one after the other. */
    read(text: string, long?: ArrayBuffer): unknown {
      brought = long ?? null;
      return read(JSON.parse(text), []);
    },
  };
}
