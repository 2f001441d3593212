/** Records that are read key by key, and whose refusals say which of their parts is wrong, never what it held. */
import { isRecord, type JsonRecord, type Reader } from '../../shared/reading/read.ts';

const invalidRecord = (label: string): Error => new Error(`${label} is invalid.`);

export function recordOf(value: unknown, label: string): JsonRecord {
  if (!isRecord(value)) throw invalidRecord(label);
  return value;
}

const holdsExactly = (value: JsonRecord, required: readonly string[], optional: readonly string[]) =>
  required.every(key => Object.hasOwn(value, key)) &&
  Object.keys(value).every(key => required.includes(key) || optional.includes(key));

/** The record, when it has all of these keys and no others. */
export function membersOf(
  value: unknown,
  label: string,
  required: readonly string[],
  optional: readonly string[] = [],
): JsonRecord {
  const record = recordOf(value, label);
  if (!holdsExactly(record, required, optional)) throw new Error(`${label} has unexpected or missing fields.`);
  return record;
}

export function take<T>(read: Reader<T>, value: unknown, label: string): T {
  const got = read(value);
  if (got === undefined) throw invalidRecord(label);
  return got;
}

export function must(isTrue: unknown, message: string): asserts isTrue {
  if (!isTrue) throw new Error(message);
}

/** An answer of Core: `ok`, and exactly these keys beside it. */
export function exactEnvelope(
  value: unknown,
  label: string,
  keys: readonly string[],
  optional: readonly string[] = [],
) {
  const isOne = isRecord(value) && value['ok'] === true && holdsExactly(value, ['ok', ...keys], optional);
  must(isOne, `${label} response envelope is invalid.`);
  return value;
}

/** Whether these follow each other without a gap, after `after` where it is given. */
export function isGapFree(events: readonly { seq: number }[], after: number | null = null): boolean {
  let last = after;
  return events.every(({ seq }) => {
    const follows = last === null || seq === last + 1;
    last = seq;
    return follows;
  });
}
