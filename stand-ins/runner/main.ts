import { createInterface } from 'node:readline';
import { parseArgs } from 'node:util';
import type { RunnerKeyLine } from '../../core-contracts/runner/protocol.ts';
import { parsedJson } from '../../shared/json.ts';
import { codeDigest } from './codeDigest.ts';
import { startRunner } from './start.ts';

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
