/** Which command lines a desktop step may run: none with other rights, and none that would wait for a person at a terminal. */

const words = (list: string): ReadonlySet<string> => new Set(list.split(' '));

/** They run another program, which is what counts. */
const WRAPPERS = words(
  'env nice nohup time timeout gtimeout stdbuf command exec builtin xargs caffeinate arch setsid ionice',
);
const PRIVILEGED = words('sudo su doas pkexec sudoedit visudo run0 runuser');
const INTERACTIVE = words(
  'vi vim nvim view nano pico emacs joe ed less more most top htop btop watch screen tmux telnet ftp sftp rlogin rsh mosh passwd',
);
/** Without a script or a command they ask for one. */
const REPL = words(
  'python python2 python3 node deno bun ruby irb perl php lua R ghci swift sh bash zsh fish ksh dash sqlite3 mysql psql',
);
const NON_INTERACTIVE_FLAGS = words('-c -e -m -p -r -E -V -v -h --version --help --eval --print --command --check');
const ESCALATION_ANYWHERE =
  /(?:^|[^\w.-])(?:sudo|su|doas|pkexec|sudoedit|run0|runuser)(?=$|[^\w.-])|\badministrator privileges\b/i;

const SEGMENT = /\|\||&&|\$\(|[;|&\n()`{}]/;
const ASSIGNMENT = /^[A-Za-z_]\w*=/;
const WRAPPER_ARGUMENT = /^(?:-.*|\d+(?:\.\d+)?[smhd]?|[A-Za-z_]\w*=.*)$/s;

export interface CommandHead {
  /** Of the program, without its folder. */
  name: string;
  args: string[];
}

/** The program of each simple command in a line. Quotes and backslashes can't hide it. */
export function commandHeads(command: string): CommandHead[] {
  return command.split(SEGMENT).flatMap(segment => {
    const tokens = segment
      .split(/\s+/)
      .filter(token => token !== '')
      .map(token => token.replace(/["'\\]/g, ''));
    let at = 0;
    while (at < tokens.length) {
      const token = tokens[at]!;
      at++;
      if (ASSIGNMENT.test(token)) continue;
      const name = token.slice(token.lastIndexOf('/') + 1);
      if (!WRAPPERS.has(name)) return [{ name, args: tokens.slice(at) }];
      while (at < tokens.length && WRAPPER_ARGUMENT.test(tokens[at]!)) at++;
    }
    return [];
  });
}

/** ssh then fails instead of asking for a password. */
const sshBatchMode = (args: readonly string[]) => /(?:^| )-o ?BatchMode[= ]yes(?: |$)/i.test(args.join(' '));

/** Whether the Local Runner is asked to ask for an administrator: for a `sudo` in front of everything, and nowhere else. */
export const leadsWithSudo = (command: string) => /^\s*(?:\/usr\/bin\/)?sudo(?:\s|$)/.test(command);

/** Why a command may not run; null when it may. */
export function desktopCommandRefusal(command: string, { privilegedWorkflow = false } = {}): string | null {
  if (privilegedWorkflow && leadsWithSudo(command)) return null;
  if (ESCALATION_ANYWHERE.test(command)) return 'Commands with sudo or other privilege escalation are not allowed.';
  for (const { name, args } of commandHeads(command)) {
    if (PRIVILEGED.has(name)) return `${name} is not allowed.`;
    if (name === 'ssh' || name === 'scp') {
      if (sshBatchMode(args)) continue;
      return `${name} needs -o BatchMode=yes (no password prompts without a terminal).`;
    }
    if (INTERACTIVE.has(name)) return `${name} is interactive and cannot run without a terminal.`;
    const flags = args.filter(arg => arg.startsWith('-'));
    const isBare = args.length === flags.length && !flags.some(flag => NON_INTERACTIVE_FLAGS.has(flag));
    if (REPL.has(name) && (isBare || flags.includes('-i'))) {
      return `${name} without a script or command is interactive.`;
    }
  }
  return null;
}
