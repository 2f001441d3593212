/** Whole records in several spellings, read by a table of their members. */
import {
  type Choice,
  type Compact,
  choiceOf,
  choose,
  type Flat,
  firstGiven,
  firstUsable,
  type Keys,
  type Member,
  recordOf,
  words,
} from './loose.ts';
import { isRecord, type JsonRecord } from './read.ts';

/** The same value for every record. */
export const always =
  <const T>(value: T): Member<T> =>
  () =>
    value;

/** A row of a table: the names of a text, or what works the member out. */
type Row = Keys | Member<unknown>;
type Members<S> = { -readonly [K in keyof S]: S[K] extends Member<infer T> ? T : string | undefined };
type Laid<T, U> = Flat<{ [K in keyof T as K extends keyof U ? never : K]: T[K] } & U>;

/**
 * Reads a loosely typed record by a table of its members; what is no record reads as an empty one. `finish` sees all
 * members, and gives those that depend on others; null drops the record.
 *
 * Some records have a hundred accepted keys and hold five. So what is to be done for a record is worked out once for
 * the keys that it holds, and done again for the next record with these keys.
 */
export function members<const S extends Readonly<Record<string, Row>>>(
  table: S,
): (value: unknown) => Compact<Members<S>>;
export function members<const S extends Readonly<Record<string, Row>>, U extends object | null>(
  table: S,
  finish: (got: Members<S>, record: JsonRecord) => U,
): (value: unknown) => Compact<Laid<Members<S>, Exclude<U, null>>> | Extract<U, null>;
export function members(
  table: Readonly<Record<string, Row>>,
  finish?: (got: never, record: JsonRecord) => object | null,
) {
  const rows = Object.entries(table).map(
    ([name, row]) => [name, typeof row === 'function' ? row : firstUsable(row, words)] as const,
  );
  const planFor = planner(rows);

  return (value: unknown) => {
    const record = isRecord(value) ? value : {};
    const result: JsonRecord = {};
    const steps = planFor(Object.keys(record));
    for (let at = 0; at < steps.length; at++) {
      const { name, choice, row, constant } = steps[at]!;
      const got = constant ?? (choice ? choose(choice, record) : row(record));
      if (got !== undefined) result[name] = got;
    }
    if (!finish) return result;
    const more = finish(result as never, record);
    return more && laidOver(result, more as JsonRecord);
  };
}

/** What works a member out of records with certain keys. */
interface Step {
  name: string;
  row: Member<unknown>;
  /** Among those of the row's keys that the records hold. */
  choice: Choice | undefined;
  /** The member's value where it is always the same. */
  constant: unknown;
}

const PLANS = 100;
const PLANNED_KEYS = 200;

interface Plan {
  keys: readonly string[];
  steps: readonly Step[];
}

function isFor(plan: Plan | undefined, keys: readonly string[]): plan is Plan {
  if (plan?.keys.length !== keys.length) return false;
  for (let at = 0; at < keys.length; at++) if (keys[at] !== plan.keys[at]) return false;
  return true;
}

function planner(rows: readonly (readonly [name: string, row: Member<unknown>])[]) {
  const plans = new Map<string, Plan>();
  let last: Plan | undefined;

  const stepsOf = (name: string, row: Member<unknown>, held: ReadonlySet<string>): Step[] => {
    const all = choiceOf(row);
    if (!all) return [{ name, row, choice: undefined, constant: undefined }];
    const choice = { ...all, keys: all.keys.filter(key => held.has(key)) };
    const absent = choice.keys.length === 0 ? choose(choice, {}) : null;
    if (absent === undefined) return [];
    return [{ name, row, choice, constant: typeof absent === 'object' ? undefined : absent }];
  };

  function make(keys: readonly string[]): Plan {
    const held = new Set(keys);
    return { keys, steps: rows.flatMap(([name, row]) => stepsOf(name, row, held)) };
  }

  return (keys: readonly string[]): readonly Step[] => {
    if (isFor(last, keys)) return last.steps;
    if (keys.length > PLANNED_KEYS) return make(keys).steps;
    // Names with a line break in them could make two lists look alike, so a plan is known by its keys.
    const text = keys.join('\n');
    const known = plans.get(text);
    last = isFor(known, keys) ? known : make(keys);
    if (last !== known) {
      if (plans.size === PLANS) plans.clear();
      plans.set(text, last);
    }
    return last.steps;
  };
}

/** The record with these members over it; `undefined` takes one away. */
function laidOver(record: JsonRecord, more: JsonRecord): JsonRecord {
  let takesAway = false;
  for (const name in more) {
    const value = more[name];
    if (value !== undefined) record[name] = value;
    else if (record[name] !== undefined) takesAway = true;
  }
  if (!takesAway) return record;
  const rest: JsonRecord = {};
  for (const name in record) if (!(name in more) || more[name] !== undefined) rest[name] = record[name];
  return rest;
}

/** The record's free part, with members that nothing in it can change. */
export const pinnedMetadata = <const T extends object>(fixed: T): Member<JsonRecord & T> =>
  firstGiven('metadata', value => ({ ...recordOf(value), ...fixed }));
export const metadata: Member<JsonRecord> = firstGiven('metadata', recordOf);
/** The record as it came. */
export const raw: Member<JsonRecord> = record => record;
