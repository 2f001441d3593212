interface Key {
  key: string;
  code?: string;
}

/**
 * The key of a shortcut, letters in lower case. On a keyboard of another alphabet, such as the Russian or Greek one, the place
 * of the key tells the letter.
 */
export function latinKey({ key, code = '' }: Key): string {
  if (key.length !== 1) return key;
  const isForeign = /\p{L}/u.test(key) && !/\p{Script=Latin}/u.test(key);
  return (isForeign && /^Key([A-Z])$/.exec(code)?.[1] ? code.slice(3) : key).toLowerCase();
}
