/** Which notes of a vault there are for Core, and what their text hashes to. */
import { createHash } from 'node:crypto';
import { VAULT_LIMITS } from '../../core-contracts/knowledge/vault.ts';
import { byteLength } from '../../shared/reading/values.ts';

export class VaultSyncError extends Error {
  override name = 'VaultSyncError';
  readonly code: string;
  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

const NOTE = /\.md$/i;

/** A path below the vault, as Core names its notes; null for any other. */
export function normalizeVaultRelativePath(value: unknown): string | null {
  if (typeof value !== 'string' || !NOTE.test(value) || /[\\\u0000-\u001f\u007f]|^[A-Za-z]:/.test(value)) return null;
  const size = byteLength(value);
  const segments = value.split('/');
  const isPath = segments.length <= VAULT_LIMITS.pathDepth && segments.every(one => one !== '' && !one.startsWith('.'));
  return isPath && size >= 4 && size <= VAULT_LIMITS.pathBytes ? value : null;
}

/** Whether a change in the folder may alter what Core knows of it. */
export function vaultChangeRelevant(name: string | null): boolean {
  const pieces = (name ?? '').split(/[/\\]+/).filter(piece => piece !== '');
  const last = pieces.at(-1);
  // Nothing tells what changed.
  if (last === undefined) return true;
  // A name without an ending may be a folder, which takes its notes along.
  return !pieces.some(piece => piece.startsWith('.')) && (NOTE.test(last) || !last.includes('.'));
}

export const textHash = (text: string): string => createHash('sha256').update(text, 'utf8').digest('hex');

export type DecodedNote =
  { ok: true; text: string; contentHash: string } | { ok: false; reason: 'binary_content' | 'not_utf8' };

const MARK = Buffer.from([0xef, 0xbb, 0xbf]);
const decoder = new TextDecoder('utf-8', { fatal: true });

export function decodeNote(bytes: Buffer): DecodedNote {
  if (bytes.includes(0)) return { ok: false, reason: 'binary_content' };
  try {
    const text = decoder.decode(bytes);
    // The same as of the text: what reads is written alike, but for the mark at its beginning.
    const body = bytes.subarray(0, 3).equals(MARK) ? bytes.subarray(3) : bytes;
    return { ok: true, text, contentHash: createHash('sha256').update(body).digest('hex') };
  } catch {
    return { ok: false, reason: 'not_utf8' };
  }
}
