/** For answers of which either all is taken or nothing: the first fault throws, and its message names the field, never its value. */
import { isRecord, issuePlace, type JsonRecord, type Reader, strict } from '../../shared/reading/read.ts';

export const fail = (message: string): never => {
  throw new Error(message);
};

export function must<T>(read: Reader<T>, value: unknown, label: string): T {
  const got = read(value);
  return got === undefined ? fail(`${label} is invalid.`) : got;
}

export const recordOf = (value: unknown, label: string): JsonRecord =>
  isRecord(value) ? value : fail(`${label} is invalid.`);

export const hasExactly = (of: JsonRecord, keys: readonly string[]): boolean =>
  Object.keys(of).length === keys.length && keys.every(key => Object.hasOwn(of, key));

/** A list in which nothing stands twice. */
export function distinctList<T>(read: Reader<T[]>, value: unknown, label: string): readonly T[] {
  const list = must(read, value, label);
  return new Set(list).size === list.length ? Object.freeze(list) : fail(`${label} contains duplicates.`);
}

/** A record of Core's contract. */
export const contract = <T>(read: Reader<T>, label: string) =>
  strict(read, issue => new Error(`${label} is invalid${issue.path.length > 0 ? ` at ${issuePlace(issue)}` : ''}.`));
