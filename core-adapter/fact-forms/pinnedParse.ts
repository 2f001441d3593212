/** Reads Core's records by their pinned shapes and tells which keys of a newer Core were dropped. */
import { parseForwardCompatible, safeParseForwardCompatible } from '../../shared/reading/pinned.ts';
import { isRecord, type Reader } from '../../shared/reading/read.ts';
import { reportDroppedKeys } from './assistantRunDiagnostics.ts';

/** Hears of the keys that one reading drops, and tells them together when it is over. */
function droppedKeys(value: unknown, label: unknown) {
  const paths: string[] = [];
  const { runId, run, payload, seq } = isRecord(value) ? value : {};
  return {
    hear: (path: string, key: string) => {
      paths.push(`${path}.${key}`.slice('$.'.length));
    },
    tell: () =>
      reportDroppedKeys({ type: label, runId: runId ?? (isRecord(run) ? run.runId : null), payload, seq }, paths),
  };
}

/** The record without keys that the shape does not know; throws when anything else is wrong. */
export function parsePinnedForwardCompatible<T>(shape: Reader<T>, value: unknown, label: string): T {
  const { hear, tell } = droppedKeys(value, label);
  const parsed = parseForwardCompatible(shape, value, hear);
  tell();
  return parsed;
}

export function safeParsePinnedForwardCompatible<T>(
  shape: Reader<T>,
  value: unknown,
): { success: true; data: T } | { success: false; data?: undefined } {
  const { hear, tell } = droppedKeys(value, isRecord(value) ? value.type : null);
  const result = safeParseForwardCompatible(shape, value, hear);
  tell();
  return result;
}
