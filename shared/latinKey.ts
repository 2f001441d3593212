/**
 * The letter of a shortcut, in lower case. On a keyboard of another alphabet, such as the Russian or Greek one, the place of
 * its key tells it.
 */
export const latinKey = ({ key, code }: { key: string; code: string }): string =>
  /^\p{L}$/u.test(key) && !/\p{Script=Latin}/u.test(key) && /^Key[A-Z]$/.test(code)
    ? code.slice(3).toLowerCase()
    : key.toLowerCase();
