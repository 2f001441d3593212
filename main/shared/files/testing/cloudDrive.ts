import fs, { type Dirent } from 'node:fs';
import type { TestContext } from 'node:test';

/** As Windows lists what a cloud drive has not brought to this computer yet: each file and folder is a link. */
export function listAsCloudDrive(t: TestContext): void {
  const { readdir } = fs.promises;
  const linked: Partial<Dirent> = { isSymbolicLink: () => true, isFile: () => false, isDirectory: () => false };
  t.mock.method(fs.promises, 'readdir', async (path: string, options: { withFileTypes: true }) =>
    (await readdir(path, options)).map(entry => Object.assign(entry, linked)),
  );
}
