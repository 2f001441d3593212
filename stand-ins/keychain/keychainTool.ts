/** Puts a keychain into a folder, with a program that takes the commands of the system's own tool for it. */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface KeychainTool {
  /** The program. */
  path: string;
  /** The names of what it holds, of everybody or of one account. */
  items(account?: string): string[];
  /** The arguments of every run. Anybody on a computer sees them. */
  calls(): string;
  lock(isLocked: boolean): void;
}

// It takes no line of more than 4,095 bytes: the rest of one is its next command. What a command on the input comes to is
// not told.
const program = (folder: string) => `#!/bin/sh
folder='${folder}'
printf '%s\\n' "$*" >>"$folder/calls"
case $1 in
  -i)
    [ -e "$folder/locked" ] && exit 0
    fold -b -w 4095 | while IFS= read -r line || [ -n "$line" ]; do
      case $line in 'add-generic-password -U -a '*' -s '*' -w "'*)
        account=\${line#* -a }
        rest=\${line#* -s }
        value=\${rest#* -w \\"}
        mkdir -p "$folder/items/\${account%% *}"
        printf %s "\${value%\\"}" >"$folder/items/\${account%% *}/\${rest%% *}"
      esac
    done
    exit 0 ;;
  find-generic-password | delete-generic-password) item=$folder/items/$3/$5 ;;
  *) exit 2 ;;
esac
[ -e "$folder/locked" ] && exit 51
[ -f "$item" ] || exit 44
if [ "$1" = find-generic-password ]; then cat "$item"; echo; else rm "$item"; fi
`;

export function makeKeychainTool(folder: string): KeychainTool {
  mkdirSync(join(folder, 'items'), { recursive: true, mode: 0o700 });
  const path = join(folder, 'security');
  writeFileSync(path, program(folder));
  chmodSync(path, 0o700);
  const calls = join(folder, 'calls');
  return {
    path,
    items: (account = '') =>
      readdirSync(join(folder, 'items'), { recursive: true, withFileTypes: true })
        .filter(one => one.isFile() && one.parentPath.endsWith(account))
        .map(({ name }) => name)
        .sort(),
    calls: () => (existsSync(calls) ? readFileSync(calls, 'utf8') : ''),
    lock(isLocked) {
      if (isLocked) writeFileSync(join(folder, 'locked'), '');
      else rmSync(join(folder, 'locked'), { force: true });
    },
  };
}
