import { type Issue, isRecord, type JsonRecord, own, type Read, type Reader, reasons } from './read.ts';

/** A record of Core that does not have the pinned shape. The message names places, never values. */
export class ShapeError extends Error {
  override readonly name = 'ShapeError';
  readonly issues: readonly Issue[];

  constructor(issues: readonly Issue[]) {
    const places = issues.slice(0, 5).map(({ code, path, keys, message }) => {
      const at = ['$', ...path].join('.');
      return `${message ?? code.replaceAll('_', ' ')} at ${at}${keys ? ` (${keys.slice(0, 5).join(', ')})` : ''}`;
    });
    super(`Unexpected shape: ${places.join('; ')}`);
    this.issues = issues;
  }
}

/** The record, or a `ShapeError` with every issue. */
export function parse<T>(shape: Reader<T>, value: unknown): T {
  const got = shape(value);
  if (got === undefined) throw new ShapeError(reasons(shape, value));
  return got;
}

/** Hears the place of the record, joined with dots from "$", and the key that was dropped there. */
export type OnDropped = (path: string, key: string) => void;

const MAX_ROUNDS = 8;
type Removal = { path: (string | number)[]; keys: string[] };

/** The unknown keys to remove so that these issues go away; null when something else is wrong. */
function removals(issues: readonly Issue[]): Removal[] | null {
  const found: Removal[] = [];
  for (const { code, path, keys, branches } of issues) {
    if (code === 'unrecognized_keys' && keys) {
      found.push({ path, keys });
      continue;
    }
    if (code !== 'invalid_union' || !branches) return null;
    const ways = branches.map(removals).filter(way => way !== null);
    const weigh = (way: Removal[]) => way.reduce((sum, { keys }) => sum + keys.length, 0);
    const [least] = ways.sort((a, b) => weigh(a) - weigh(b));
    if (!least) return null;
    for (const { path: inner, keys } of least) found.push({ path: [...path, ...inner], keys });
  }
  return found;
}

/** A copy without these keys; what the paths do not touch is shared. */
function without(value: unknown, path: readonly (string | number)[], keys: readonly string[]): unknown {
  const [step, ...rest] = path;
  if (step === undefined) {
    return isRecord(value) ? Object.fromEntries(Object.entries(value).filter(([key]) => !keys.includes(key))) : value;
  }
  if (Array.isArray(value)) return value.map((item, at) => (at === step ? without(item, rest, keys) : item));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [key, key === step ? without(item, rest, keys) : item]),
  );
}

function readForward<T>(shape: Reader<T>, value: unknown, onDropped?: OnDropped): { data: T } | { issues: Issue[] } {
  const first = shape(value);
  if (first !== undefined) return { data: first };
  const issues = reasons(shape, value);
  const dropped: Removal[] = [];
  let rest = value;
  let open = issues;
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const found = removals(open);
    if (!found?.length) break;
    dropped.push(...found);
    for (const { path, keys } of found) rest = without(rest, path, keys);
    const data = shape(rest);
    if (data === undefined) {
      open = reasons(shape, rest);
      continue;
    }
    for (const { path, keys } of dropped) {
      for (const key of keys) {
        try {
          onDropped?.(['$', ...path].join('.'), key);
        } catch {
          // Who listens does not decide what reads.
        }
      }
    }
    return { data };
  }
  return { issues };
}

/**
 * Reads a record whose shape is pinned although a newer Core added keys: when nothing else is wrong, just these keys
 * are dropped and named. Anything else throws the first reading's error.
 */
export function parseForwardCompatible<T>(shape: Reader<T>, value: unknown, onDropped?: OnDropped): T {
  const result = readForward(shape, value, onDropped);
  if ('issues' in result) throw new ShapeError(result.issues);
  return result.data;
}

export function safeParseForwardCompatible<T>(
  shape: Reader<T>,
  value: unknown,
  onDropped?: OnDropped,
): { success: true; data: T } | { success: false; data?: undefined } {
  const result = readForward(shape, value, onDropped);
  return 'issues' in result ? { success: false } : { success: true, data: result.data };
}

/** The same as a reader: drops unknown keys at every depth and names them. @public */
export const forward =
  <T>(shape: Reader<T>, onDropped?: OnDropped): Reader<T> =>
  (value, issues) => {
    const result = readForward(shape, value, onDropped);
    if ('data' in result) return result.data;
    issues?.push(...result.issues);
    return undefined;
  };

type Facts = Readonly<Record<string, Reader<unknown>>>;
type Held<F extends Facts> = { -readonly [K in keyof F]?: Read<F[K]> };

export interface Withheld<F extends Facts> {
  /** The record without the keys; the very same record when it had none of them. */
  rest: JsonRecord;
  /** What read, by key. */
  held: Held<F>;
  /** Keys that were there and did not read. */
  dropped: string[];
}

/** Takes a newer Core's keys off a record, and reads each alone. */
export function withhold<F extends Facts>(record: JsonRecord, facts: F): Withheld<F> {
  const held: JsonRecord = {};
  const dropped: string[] = [];
  let rest = record;
  for (const [key, read] of Object.entries(facts)) {
    const value = own(record, key);
    if (value === undefined) continue;
    if (rest === record) rest = { ...record };
    delete rest[key];
    const got = read(value);
    if (got === undefined) dropped.push(key);
    else held[key] = got;
  }
  return { rest, held: held as Held<F>, dropped };
}

/** Reads a pinned record and adds those newer facts that read. */
export const plus =
  <T extends object, F extends Facts>(shape: Reader<T>, facts: F): Reader<T & Held<F>> =>
  (value, issues) => {
    if (!isRecord(value)) return shape(value, issues) as undefined;
    const { rest, held } = withhold(value, facts);
    const got = shape(rest, issues);
    return got === undefined ? undefined : { ...got, ...held };
  };

/** The value as it came; refuses the named keys only, which a reader of their own should have taken off. */
export const asSentWithout =
  <T>(read: Reader<T>, refused: readonly string[]): Reader<T> =>
  (value, issues) => {
    const keys = isRecord(value) ? refused.filter(key => Object.hasOwn(value, key)) : [];
    if (keys.length > 0) issues?.push({ code: 'unrecognized_keys', path: [], keys });
    const got = read(value, issues);
    return keys.length > 0 || got === undefined ? undefined : (value as T);
  };
