/** Makes the SHA-256 of bytes; a page that was not loaded securely has no such facility. */
export type Digest = Pick<SubtleCrypto, 'digest'>;

/** In lower-case hexadecimal digits; null where it cannot be made. */
export async function sha256Hex(
  bytes: Uint8Array<ArrayBuffer>,
  facility: Digest | null | undefined = globalThis.crypto?.subtle,
): Promise<string | null> {
  const hash = await facility?.digest('SHA-256', bytes).catch(() => null);
  return hash ? Array.from(new Uint8Array(hash), byte => byte.toString(16).padStart(2, '0')).join('') : null;
}
