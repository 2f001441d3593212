/**
 * The one JSON text of a value, whatever the order of its members: what signatures and comparisons are made over. Absent
 * members are left out, and an absent value or list entry is written as null.
 */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join()}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const record = value as Readonly<Record<string, unknown>>;
  const members = Object.keys(record)
    .filter(name => record[name] !== undefined)
    .sort()
    .map(name => `${JSON.stringify(name)}:${canonicalJson(record[name])}`);
  return `{${members.join()}}`;
}
