export interface ByteRange {
  start: number;
  /** Included. */
  end: number;
}

/** One `Range` header, null for the whole of it. Several ranges at once are never served. */
export function parseMediaRange(
  header: string | null | undefined,
  size: number,
): ByteRange | null | 'unsatisfiable' | 'invalid' {
  if (!header) return null;
  const [, from = '', to = ''] = /^bytes=(\d{0,16})-(\d{0,16})$/.exec(header.trim()) ?? [];
  if (from === '' && to === '') return 'invalid';
  if (from === '') {
    const last = Number(to);
    return Number.isSafeInteger(last) && last > 0 && size > 0
      ? { start: Math.max(0, size - last), end: size - 1 }
      : 'unsatisfiable';
  }
  const start = Number(from);
  const end = to === '' ? size - 1 : Number(to);
  if (!Number.isSafeInteger(start) || !Number.isSafeInteger(end)) return 'invalid';
  return start >= size || end < start ? 'unsatisfiable' : { start, end: Math.min(end, size - 1) };
}
