import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { parseArgs } from 'node:util';
import type { RunnerKeyLine } from '../../core-contracts/runner/protocol.ts';

// Most of a start would be translating our own modules, so what was translated is kept from here on.
enableCompileCache(join(import.meta.dirname, '../../node_modules/.cache/compiled'));
const { parsedJson } = await import('../../shared/json.ts');
const { codeDigest } = await import('./codeDigest.ts');
const { startRunner } = await import('./start.ts');

const { values } = parseArgs({
  options: {
    'code-digest': { type: 'boolean' },
    'host-key-stdin': { type: 'boolean' },
    'data-dir': { type: 'string' },
    socket: { type: 'string' },
    'core-url': { type: 'string' },
  },
});

async function keyLine(): Promise<RunnerKeyLine | null> {
  for await (const line of createInterface({ input: process.stdin })) return parsedJson(line) as RunnerKeyLine;
  return null;
}

if (values['code-digest']) console.log(codeDigest());
else {
  const { 'data-dir': dataFolder, socket: socketPath } = values;
  if (!dataFolder || !socketPath) throw new Error('The options --data-dir and --socket are needed.');
  startRunner({ dataFolder, socketPath, key: values['host-key-stdin'] ? await keyLine() : null });
}
