/** How much free-form JSON a public record of the runtime may hold, and what it may never hold. */
import { compareIds } from '../../../shared/collation.ts';
import { isRecord, type JsonRecord, type Reader, type Report, rules } from '../../../shared/reading/read.ts';
import { byteLength, object } from '../../../shared/reading/values.ts';

// assumed
export const PUBLIC_RECORD_MAX_NODES = 2_000;
export const PUBLIC_RECORD_MAX_DEPTH = 12;
export const PUBLIC_RECORD_MAX_STRING_LENGTH = 16_384;
export const PUBLIC_RECORD_MAX_ARRAY_ITEMS = 500;
export const PUBLIC_RECORD_MAX_KEYS = 200;
export const PUBLIC_RECORD_MAX_KEY_LENGTH = 128;
export const PUBLIC_RECORD_MAX_SERIALIZED_BYTES = 262_144;
/** Fields that grant authority or name a model. */
export const FORBIDDEN_PUBLIC_RECORD_KEYS: ReadonlySet<string> = new Set([
  'accessToken',
  'apiKey',
  'authToken',
  'authorization',
  'model',
  'modelId',
  'permissions',
  'provider',
  'scopes',
  'secret',
  '__proto__',
]);
/** What lies in these tells of an authority, and must not claim a role or a status. */
export const AUTHORITY_CONTAINER_KEYS: ReadonlySet<string> = new Set(['actor', 'authority', 'identity', 'owner']);

type Path = readonly (string | number)[];

function isPlain(value: object): value is JsonRecord {
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

/** What is wrong with a value by itself. */
function flawOf(value: unknown): string | undefined {
  if (value === null || typeof value === 'boolean') return undefined;
  if (typeof value === 'string') {
    const isLong = value.length > PUBLIC_RECORD_MAX_STRING_LENGTH;
    return isLong ? 'Public Runtime record string exceeds the length limit.' : undefined;
  }
  if (typeof value === 'number') {
    return Number.isFinite(value) ? undefined : 'Public Runtime record numbers must be finite.';
  }
  if (Array.isArray(value)) {
    const isLong = value.length > PUBLIC_RECORD_MAX_ARRAY_ITEMS;
    return isLong ? 'Public Runtime record array exceeds the item limit.' : undefined;
  }
  if (typeof value !== 'object') return 'Public Runtime records must contain JSON-compatible values.';
  if (!isPlain(value)) return 'Public Runtime records must contain plain objects.';
  const isLarge = Object.keys(value).length > PUBLIC_RECORD_MAX_KEYS;
  return isLarge ? 'Public Runtime record object exceeds the key limit.' : undefined;
}

/** What is wrong with a member's name, where it may lie in what tells of an authority. */
function flawsOfKey(key: string, ofAuthority: boolean): string[] {
  const isOutside = key === '' || key.length > PUBLIC_RECORD_MAX_KEY_LENGTH;
  return [
    isOutside && 'Public Runtime record key is outside bounds.',
    FORBIDDEN_PUBLIC_RECORD_KEYS.has(key) && 'Public Runtime record contains a forbidden authority or model field.',
    ofAuthority &&
      (key === 'role' || key === 'status') &&
      'Public Runtime authority containers cannot carry role or status.',
  ].filter(flaw => flaw !== false);
}

function sizeFlaw(value: unknown): string | undefined {
  try {
    const written: string | undefined = JSON.stringify(value);
    const fits = written !== undefined && byteLength(written) <= PUBLIC_RECORD_MAX_SERIALIZED_BYTES;
    return fits ? undefined : 'Public Runtime record exceeds the serialized size limit.';
  } catch {
    return 'Public Runtime record must be JSON serializable.';
  }
}

/** Names everything that is wrong with the record, each at its place. */
export function validatePublicRecord(value: unknown, report: Report): void {
  let nodes = 0;

  function visit(node: unknown, path: Path, ofAuthority: boolean): void {
    const isTooMany = ++nodes > PUBLIC_RECORD_MAX_NODES;
    if (isTooMany || path.length > PUBLIC_RECORD_MAX_DEPTH) {
      report(`Public Runtime record exceeds the ${isTooMany ? 'node' : 'nesting depth'} limit.`, ...path);
      return;
    }
    const flaw = flawOf(node);
    if (flaw !== undefined) report(flaw, ...path);
    if (Array.isArray(node)) {
      // A hole is an absent value, which `forEach` would pass over.
      for (let at = 0; at < node.length; at++) visit(node[at], [...path, at], ofAuthority);
    } else if (typeof node === 'object' && node !== null && isPlain(node)) {
      for (const [key, member] of Object.entries(node)) {
        for (const told of flawsOfKey(key, ofAuthority)) report(told, ...path, key);
        visit(member, [...path, key], ofAuthority || AUTHORITY_CONTAINER_KEYS.has(key));
      }
    }
  }

  visit(value, [], false);
  const flaw = sizeFlaw(value);
  if (flaw !== undefined) report(flaw);
}

/** A free record that keeps within these bounds. */
export const publicRecord: Reader<JsonRecord> = rules(object, validatePublicRecord);

/** The same value with the members of every record in one order, which no computer's language changes. */
export function stableJsonValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(stableJsonValue);
  if (!isRecord(value)) return value;
  const entries = Object.entries(value).sort(([left], [right]) => compareIds(left, right));
  return Object.fromEntries(entries.map(([key, member]) => [key, stableJsonValue(member)]));
}
