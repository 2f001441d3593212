/**
 * How a login shell gets a terminal of its own: the system's `script` makes one, and `stty` sets its size. What runs
 * inside is a few lines that tell the name of the device and then become the person's shell.
 */
import { isAbsolute } from 'node:path';
import type { TerminalSize } from '../../window-contract/terminal/localTerminalContracts.ts';

/**
 * The person's shell when the system lists it. `shells` is the text of `/etc/shells`.
 */
export function resolveTerminalShell(
  candidate: string | undefined,
  shells: string,
  exists: (path: string) => boolean,
): string {
  const allowed = shells
    .split('\n')
    .map(line => line.trim())
    .filter(line => line !== '' && !line.startsWith('#'));
  const own = candidate?.trim() ?? '';
  if (isAbsolute(own) && allowed.includes(own) && exists(own)) return own;
  return exists('/bin/zsh') ? '/bin/zsh' : '/bin/sh';
}

/** Its arguments: where to write the device's name, columns, rows and the shell. The size is set before anything is drawn. */
export const TERMINAL_BOOTSTRAP = [
  'tty > "$1"',
  'stty cols "$2" rows "$3"',
  // Backspace would leave half of a letter that has more than one byte.
  'stty iutf8 2>/dev/null',
  // Programs would hold on to these, whatever size the terminal gets while they run.
  'unset LINES COLUMNS',
  'SHELL="$4"',
  'export SHELL',
  'exec "$4" -l',
].join('; ');

export interface SpawnFacts extends TerminalSize {
  ttyFile: string;
  shell: string;
}
export interface SpawnPlan {
  program: string;
  args: string[];
  /** What differs from the shell's own environment until that has started. */
  env: Record<string, string>;
}

/**
 * Passes on what is typed. When that ends while the terminal is open, the application has died: then the terminal goes
 * as any other would, and its programs hear so. Otherwise they would run on where nobody sees or stops them.
 */
const INPUT = [
  '{ cat',
  'ps -A -o pid=,ppid=,comm= | while read -r pid parent name',
  'do case "$parent $name" in "$$ "*script) kill -KILL "$pid" ;; esac',
  'done',
  '} 2>/dev/null',
].join('; ');

const quoted = (text: string) => `'${text.replaceAll("'", String.raw`'\''`)}'`;

/** Null where there is no such tool. */
export function terminalSpawnPlan(
  platform: NodeJS.Platform,
  { ttyFile, cols, rows, shell }: SpawnFacts,
): SpawnPlan | null {
  const inside = ['/bin/sh', '-c', TERMINAL_BOOTSTRAP, 'veskbrell-terminal', ttyFile, `${cols}`, `${rows}`, shell];
  const program = '/bin/sh';
  // `script` runs its command with the shell that this names, and not every login shell understands these lines.
  const env = { SHELL: '/bin/sh' };
  if (platform === 'darwin') {
    // It accepts a pipe as its input, but not the socket that a child process gets from us.
    return { program, args: ['-c', `${INPUT} | /usr/bin/script -q /dev/null "$0" "$@"`, ...inside], env };
  }
  if (platform !== 'linux') return null;
  // Nothing else of the terminal stands above the person's shell. Without -e every shell would seem to end well.
  const command = quoted(`exec ${inside.map(quoted).join(' ')}`);
  return { program, args: ['-c', `${INPUT} | script -q -e -c ${command} /dev/null`], env };
}
