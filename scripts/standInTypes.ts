// Electron's types without its module declarations: with those in the program, the name `electron` would never mean
// the stand-in, and a member that the application uses and the stand-in lacks would go unnoticed.
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const root = join(import.meta.dirname, '..');

export function writeStandInTypes(file = join(root, 'node_modules/.cache/stand-in/electron.d.ts')): void {
  const types = readFileSync(join(root, 'node_modules/electron/electron.d.ts'), 'utf8');
  mkdirSync(dirname(file), { recursive: true });
  // Another check may be reading the file.
  const fresh = `${file}.${process.pid}`;
  writeFileSync(fresh, types.replace(/^declare module 'electron(?=['/])/gm, "declare module 'platform"));
  renameSync(fresh, file);
}

if (import.meta.main) writeStandInTypes();
