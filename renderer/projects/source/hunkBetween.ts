import type { PatchHunk } from '../../../core-adapter/projects/commandBusPatch.ts';

/**
 * What makes one text of another: the lines that differ, with as many around them as make them the only such place. Null
 * where nothing differs, or where there is nothing to find.
 */
export function hunkBetween(before: string, after: string): PatchHunk | null {
  if (before === after || before === '') return null;
  const [old, fresh] = [before, after].map(text => text.split(/(?<=\n)/)) as [string[], string[]];
  const shorter = Math.min(old.length, fresh.length);
  let from = 0;
  while (from < shorter && old[from] === fresh[from]) from++;
  let same = 0;
  while (same < shorter - from && old.at(-1 - same) === fresh.at(-1 - same)) same++;
  for (let step = 1; ; step *= 2) {
    const find = old.slice(from, old.length - same).join('');
    if (find !== '' && before.indexOf(find) === before.lastIndexOf(find)) {
      return { find, replace: fresh.slice(from, fresh.length - same).join('') };
    }
    from = Math.max(0, from - step);
    same = Math.max(0, same - step);
  }
}
