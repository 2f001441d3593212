import { spawn } from 'node:child_process';
import { dirname } from 'node:path';

// Some openers stay until the opened program ends: one that runs this long has done its work.
const STARTED_MS = 2000;

/** Opens a path or an address with the program that this computer has for it; answers the failure, or an empty text. */
export function openWithSystem(target: string): Promise<string> {
  const program = { darwin: 'open', win32: 'explorer.exe' }[process.platform as string] ?? 'xdg-open';
  return run(program, [target]);
}

export function revealWithSystem(path: string): Promise<string> {
  if (process.platform === 'darwin') return run('open', ['-R', path]);
  if (process.platform === 'win32') return run('explorer.exe', ['/select,', path]);
  return run('xdg-open', [dirname(path)]);
}

function run(program: string, args: string[]): Promise<string> {
  return new Promise(resolve => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    const timer = setTimeout(() => resolve(''), STARTED_MS);
    const end = (failure: string) => {
      clearTimeout(timer);
      resolve(failure);
    };
    child.on('error', error => end(`${program}: ${error.message}`));
    // The Windows explorer ends with 1 also when it succeeded.
    child.on('exit', code => end(code === 0 || process.platform === 'win32' ? '' : `${program} ended with ${code}`));
    child.unref();
  });
}
