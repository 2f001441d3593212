/** The keys of a keyboard by the numbers that macOS gives them. */
const ROWS: Record<number, string> = {
  0: 'asdfhgzxcv',
  11: 'bqweryt123465=97-80]ou[ip',
  37: "lj'k;\\,/nm.",
  50: '`',
};
const BY_CODE = new Map<number, string>([
  ...Object.entries(ROWS).flatMap(([first, row]) =>
    [...row].map((key, at): [number, string] => [Number(first) + at, key]),
  ),
  [36, 'return'],
  [48, 'tab'],
  [49, ' '],
  [51, 'delete'],
  [53, 'escape'],
]);
const NAMES: Record<string, string> = { enter: 'return', backspace: 'delete', space: ' ', esc: 'escape' };

export function namedKey(name: unknown, code: unknown): string {
  const given = typeof name === 'string' ? name.toLowerCase() : (BY_CODE.get(Number(code)) ?? '');
  return NAMES[given] ?? given;
}
