/** Which of two Runners is the newer one: 1 for the first, -1 for the second. One that names no version is older. */
export function compareRunnerVersions(a: string | null, b: string | null): -1 | 0 | 1 {
  if (!a || !b) return (a || '') === (b || '') ? 0 : a ? 1 : -1;
  const [left, right] = [a, b].map(version => version.split(/[.+-]/)) as [string[], string[]];
  for (let at = 0; at < Math.max(left.length, right.length); at++) {
    const order = comparePart(left[at] ?? '0', right[at] ?? '0');
    if (order !== 0) return order;
  }
  return 0;
}

function comparePart(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [Number(a), Number(b)];
  const [x, y] = Number.isNaN(left) || Number.isNaN(right) ? [a, b] : [left, right];
  return x === y ? 0 : x > y ? 1 : -1;
}
