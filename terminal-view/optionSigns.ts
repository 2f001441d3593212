/**
 * Option is the key for commands, as in other terminals. On many keyboards of a Mac it also writes signs that no shell can
 * do without, such as | and @: those are typed. What it makes on an American one lies beyond ASCII, or is an accent.
 */
export function signByOption({
  key,
  altKey,
  ctrlKey,
  metaKey,
}: Pick<KeyboardEvent, 'key' | 'altKey' | 'ctrlKey' | 'metaKey'>): string | null {
  return altKey && !ctrlKey && !metaKey && /^[!-/:-@[-`{-~]$/.test(key) ? key : null;
}
