import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** Writes an application of a few files for the test of one thing. Answers its main script, `main.mjs`. */
export function smallApplication(files: Record<string, string>): string {
  const folder = mkdtempSync(join(tmpdir(), 'small-application-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const own = { 'package.json': '{"name":"small","version":"1.2.3"}', ...files };
  for (const [name, content] of Object.entries(own)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
  return join(folder, 'main.mjs');
}
