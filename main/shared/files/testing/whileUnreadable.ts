import assert from 'node:assert/strict';
import { lstatSync, renameSync, rmSync, symlinkSync } from 'node:fs';

/** The file is there and can't be read, as while another program holds it. Afterwards it is as it was: nobody wrote over it. */
export async function whileUnreadable(path: string, work: () => unknown): Promise<void> {
  const aside = `${path}.aside`;
  renameSync(path, aside);
  symlinkSync(path, path);
  try {
    await work();
    assert.ok(lstatSync(path).isSymbolicLink(), `${path} was written over`);
  } finally {
    rmSync(path, { force: true });
    renameSync(aside, path);
  }
}
