import { holdFolder } from './heldFolder.ts';
import { type RegularFile, readRegular } from './readRegular.ts';

/**
 * A file that lies `names` below `root`. Null when a link or something else has come in the way since the place was looked
 * up.
 */
export async function readWithin(
  root: string,
  names: readonly string[],
  maxBytes: number,
): Promise<RegularFile | null> {
  const folder = await holdFolder(root, names.slice(0, -1)).catch(() => null);
  if (!folder) return null;
  try {
    return await readRegular(await folder.at(names.at(-1)!), maxBytes);
  } finally {
    await folder.close();
  }
}
