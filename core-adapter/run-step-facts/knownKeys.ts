import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';

/** The record with each value changed, and without those that become undefined; the very same when nothing changes. */
export function mapValues(record: JsonRecord, change: (key: string, value: unknown) => unknown): JsonRecord {
  const values = Object.entries(record).map(([key, value]) => [key, change(key, value)] as const);
  if (values.every(([key, value]) => value === record[key])) return record;
  return Object.fromEntries(values.filter(([, value]) => value !== undefined));
}

/** The keys of records by their place: the empty text for the outermost one, `budget` inside it, `steps[]` in a list. */
export type KnownKeys = ReadonlyMap<string, ReadonlySet<string>>;

/**
 * The value without the keys that a newer Core added, whose places are noted. Records that the table does not name stay
 * as they are, and what loses nothing is the very same.
 */
export function withKnownKeys<Value>(value: Value, known: KnownKeys, dropped: Set<string>, path = ''): Value {
  if (Array.isArray(value)) {
    const items = value.map(item => withKnownKeys(item, known, dropped, `${path}[]`));
    return items.every((item, at) => item === value[at]) ? value : (items as Value);
  }
  const keys = known.get(path);
  if (!keys || !isRecord(value)) return value;
  const prefix = path && `${path}.`;
  const kept = mapValues(value, (key, member) => {
    if (keys.has(key)) return member;
    dropped.add(prefix + key);
    return undefined;
  });
  return mapValues(kept, (key, member) => withKnownKeys(member, known, dropped, prefix + key)) as Value;
}
