import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';

/** The record with each value changed, and without those that become undefined; the very same when nothing changes. */
export function mapValues(record: JsonRecord, change: (key: string, value: unknown) => unknown): JsonRecord {
  const keys = Object.keys(record);
  const values = keys.map(key => change(key, record[key]));
  if (keys.every((key, at) => values[at] === record[key])) return record;
  return Object.fromEntries(keys.map((key, at) => [key, values[at]]).filter(([, value]) => value !== undefined));
}

/** The keys that this build knows of a record, or of each record in a list. */
export interface KnownKeys {
  readonly keys: ReadonlySet<string>;
  /** Those of the records within, by the key that holds them; others stay as they are. */
  readonly within: readonly (readonly [key: string, known: KnownKeys])[];
}

export const knownKeys = (keys: Iterable<string>, within: Readonly<Record<string, KnownKeys>> = {}): KnownKeys => ({
  keys: new Set(keys),
  within: Object.entries(within),
});

/** The value without the keys that a newer Core added, whose places are noted; what loses nothing is the very same. */
export function withKnownKeys<Value>(value: Value, known: KnownKeys, dropped: Set<string>, path = ''): Value {
  if (Array.isArray(value)) {
    const items = value.map(item => withKnownKeys(item, known, dropped, `${path}[]`));
    return items.every((item, at) => item === value[at]) ? value : (items as Value);
  }
  if (!isRecord(value)) return value;
  const prefix = path && `${path}.`;
  let kept: JsonRecord = value;
  const keys = Object.keys(value);
  if (!keys.every(key => known.keys.has(key))) {
    for (const key of keys) if (!known.keys.has(key)) dropped.add(prefix + key);
    kept = Object.fromEntries(Object.entries(value).filter(([key]) => known.keys.has(key)));
  }
  for (const [key, knownWithin] of known.within) {
    const held = own(kept, key);
    const rest = withKnownKeys(held, knownWithin, dropped, prefix + key);
    if (rest !== held) kept = { ...kept, [key]: rest };
  }
  return kept as Value;
}
