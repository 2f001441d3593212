/** The value of a JSON text, or undefined when it is none. */
export function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The JSON text of a value, or undefined when it has none: what is nested too deep can be read and not written. */
export function writtenJson(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}

/** Whether two values are written alike. Readers write the keys of a record in one order, so this compares what they read. */
export const sameJson = (left: unknown, right: unknown): boolean =>
  left === right || JSON.stringify(left) === JSON.stringify(right);

/** The record with these fields; the very same one when it has them. */
export const withFields = <R extends object>(record: R, fields: Partial<R>): R =>
  (Object.keys(fields) as (keyof R)[]).every(key => sameJson(record[key], fields[key]))
    ? record
    : { ...record, ...fields };
