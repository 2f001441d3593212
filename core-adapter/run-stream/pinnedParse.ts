/** Reads Core's records by their pinned shapes and tells which keys of a newer Core were dropped. */
import { parseForwardCompatible, safeParseForwardCompatible } from '../../shared/reading/pinned.ts';
import { isRecord, type Reader } from '../../shared/reading/read.ts';
import { reportIgnoredFact } from './assistantRunDiagnostics.ts';

const droppedOf = (value: unknown, label: unknown) => {
  const { runId, run, payload } = isRecord(value) ? value : {};
  const event = { type: label, runId: runId ?? (isRecord(run) ? run.runId : null), payload };
  return (path: string, key: string) => reportIgnoredFact(event, 'unknown_keys_dropped', `${path}.${key}`);
};

/** The record without keys that the shape does not know; throws when anything else is wrong. */
export const parsePinnedForwardCompatible = <T>(shape: Reader<T>, value: unknown, label: string): T =>
  parseForwardCompatible(shape, value, droppedOf(value, label));

export const safeParsePinnedForwardCompatible = <T>(
  shape: Reader<T>,
  value: unknown,
): { success: true; data: T } | { success: false; data?: undefined } =>
  safeParseForwardCompatible(shape, value, droppedOf(value, isRecord(value) ? value.type : null));
