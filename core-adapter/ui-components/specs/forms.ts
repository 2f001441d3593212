/** Checks that the readers of components share. What they accept is kept exactly as it was sent. */

import { UI_COMPONENT_LIMITS } from '../../../core-contracts/ui-components/limits.ts';
import {
  COMPONENT_ID,
  COMPONENT_NAME,
  UI_COMPONENT_TIERS,
  UI_ITEM_ID,
} from '../../../core-contracts/ui-components/values.ts';
import { either, isRecord, type Reader, refuse, where } from '../../../shared/reading/read.ts';
import { bool, byteLength, canonical, is, like, number, oneOf, text } from '../../../shared/reading/values.ts';

const LINE_BREAK = /[\r\n\u2028\u2029]/;
export const oneLine = (max: number): Reader<string> => where(text(max), value => !LINE_BREAK.test(value));
/** Without white space at its ends; line breaks inside are allowed. */
export const trimmedText = canonical;
export const primitive = (maxChars?: number): Reader<string | number | boolean | null> =>
  either(is(null), bool, number(), text(maxChars, 0));

export const componentId = like(COMPONENT_ID);
export const componentName = like(COMPONENT_NAME);
export const componentTier = oneOf(UI_COMPONENT_TIERS);
export const itemId = like(UI_ITEM_ID);
export const fallbackText = trimmedText(UI_COMPONENT_LIMITS.fallbackChars);

export const allDiffer = (ids: readonly unknown[]): boolean => new Set(ids).size === ids.length;

const isPlain = (value: object) => {
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
};

/** Whether the value is plain JSON of at most about this size and depth. It stops at the first thing that is not. */
export function jsonWithin(value: unknown, maxSize: number, maxDepth: number): boolean {
  let size = 0;
  const add = (more: number) => (size += more) <= maxSize;
  const walk = (node: unknown, depth: number): boolean => {
    if (depth > maxDepth) return false;
    if (node === null || typeof node === 'boolean') {
      size += 5;
      return true;
    }
    if (typeof node === 'number') {
      size += 12;
      return Number.isFinite(node);
    }
    if (typeof node === 'string') return add(node.length + 2);
    if (Array.isArray(node)) {
      for (const item of node) if (!walk(item, depth + 1)) return false;
      return add(0);
    }
    if (!isRecord(node) || !isPlain(node)) return false;
    for (const key of Object.keys(node)) {
      size += key.length + 3;
      if (!walk(node[key], depth + 1)) return false;
    }
    return add(0);
  };
  return walk(value, 0) && size <= maxSize;
}

/** Looks at the size of a value, as JSON text in UTF-8, before it is read. */
export const within =
  <T>(maxBytes: number, read: Reader<T>): Reader<T> =>
  (value, issues) => {
    try {
      const json = JSON.stringify(value);
      // A code unit takes at most three bytes, so short text needs no counting.
      if (json !== undefined && (json.length * 3 <= maxBytes || byteLength(json) <= maxBytes)) {
        return read(value, issues);
      }
    } catch {
      // What has no JSON text did not come from Core.
    }
    return refuse(issues);
  };
