/** Names of files and folders cut down to what Core takes. */
import { ASSISTANT_ATTACHMENT_V1_LIMITS } from '../../core-contracts/attachments/attachment.ts';
import { byteLength } from '../../shared/reading/values.ts';

/** In UTF-8 bytes, and in UTF-16 units as well. */
const MAX = ASSISTANT_ATTACHMENT_V1_LIMITS.fileNameBytes;

/** The name as it is where it fits; else as much of its start as fits, at least one character, "…" and its suffix. */
export function fittedName(name: string, suffix = ''): string {
  if (name.length <= MAX && byteLength(name) <= MAX) return name;
  const end = `…${suffix}`;
  let units = end.length;
  let bytes = byteLength(end);
  let kept = 0;
  for (const character of name.slice(0, name.length - suffix.length)) {
    units += character.length;
    bytes += byteLength(character);
    if (kept > 0 && (units > MAX || bytes > MAX)) break;
    kept += character.length;
  }
  return name.slice(0, kept).trimEnd() + end;
}
