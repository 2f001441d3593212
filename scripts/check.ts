// The quick check: format, lint, borders between the folders, types, and what nothing reaches, side by side.
import { spawn } from 'node:child_process';
import { writeStandInTypes } from './standInTypes.ts';

const fix = process.argv.includes('--fix');
const checks: [string, string[]][] = [
  [process.execPath, ['scripts/borders.ts']],
  ['biome', ['check', '--error-on-warnings', '--diagnostic-level=warn', ...(fix ? ['--write'] : []), '.']],
  ['tsc', ['--project', 'tsconfig.json', '--pretty']],
  ['tsc', ['--project', 'tsconfig.stand-in.json', '--pretty']],
  ['knip', ['--production']],
];

function run([command, args]: [string, string[]]): Promise<boolean> {
  return new Promise(resolve => {
    const child = spawn(command, args, { shell: process.platform === 'win32' && command !== process.execPath });
    let output = '';
    child.stdout.on('data', chunk => (output += chunk));
    child.stderr.on('data', chunk => (output += chunk));
    child.on('error', error => {
      console.error(`${command}: ${error.message}`);
      resolve(false);
    });
    child.on('close', status => {
      if (status !== 0) console.error(`${command} ${args.join(' ')}\n${output}`);
      resolve(status === 0);
    });
  });
}

writeStandInTypes();
const results = await Promise.all(checks.map(run));
if (results.includes(false)) process.exit(1);
console.log('Format, lint, borders and types are fine, and nothing is left over.');
