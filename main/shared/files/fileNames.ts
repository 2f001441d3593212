import { extname, resolve, sep } from 'node:path';
import { byteLength } from '../../../shared/reading/values.ts';

/** What most file systems take. */
const MAX_NAME_BYTES = 255;
const MAX_ENDING_BYTES = 32;

export interface NumberedOptions {
  last?: number;
  maxBytes?: number;
  /** In UTF-16 units. */
  maxUnits?: number;
}

/** `a.txt`, `a (2).txt`, `a (3).txt` and so on. A long name is cut before its number, never its ending. */
export function* numberedNames(
  name: string,
  { last = 999, maxBytes = MAX_NAME_BYTES, maxUnits = MAX_NAME_BYTES }: NumberedOptions = {},
): Generator<string, void> {
  const ending = byteLength(extname(name)) > MAX_ENDING_BYTES ? '' : extname(name);
  const stem = name.slice(0, name.length - ending.length);
  for (let number = 1; number <= last; number++) {
    const end = number === 1 ? ending : ` (${number})${ending}`;
    yield fitted(stem, maxBytes - byteLength(end), maxUnits - end.length) + end;
  }
}

/** As much of the text as fits, cut between characters. */
function fitted(text: string, maxBytes: number, maxUnits: number): string {
  if (text.length <= maxUnits && byteLength(text) <= maxBytes) return text;
  let bytes = 0;
  let kept = 0;
  for (const character of text) {
    bytes += byteLength(character);
    if (bytes > maxBytes || kept + character.length > maxUnits) break;
    kept += character.length;
  }
  return text.slice(0, kept).trimEnd();
}

/** With or without an ending these are devices, such as a printer. */
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[0-9\u00b9\u00b2\u00b3]) *(?:\.|$)/i;
/** Whether Windows can hold a file of this name, and other programs can open it there. */
export const fitsWindows = (name: string): boolean =>
  !/[\u0000-\u001f<>:"/\\|?*]|[. ]$/.test(name) && !WINDOWS_DEVICE.test(name);

/** By their names alone. */
export const isInside = (root: string, path: string) =>
  path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);

/** A path as its owner reads it, with `~` for the home folder. */
export function displayPath(path: string, home: string): string {
  const [whole, root] = [resolve(path), resolve(home)];
  return isInside(root, whole) && root !== sep ? `~${whole.slice(root.length)}` : whole;
}
