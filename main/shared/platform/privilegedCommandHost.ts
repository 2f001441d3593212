/**
 * The only place where anything runs with an administrator's rights: one command at a time, after the system's own prompt.
 * The prompt belongs to a process without rights; only what it then starts runs as root.
 */
import { type ChildProcess, spawn as startProcess } from 'node:child_process';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { constants, tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord, list, own, record, where } from '../../../shared/reading/read.ts';
import { bool, count, cut, int, is, like, text } from '../../../shared/reading/values.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { buildChildEnv } from './childEnvironment.ts';
import { redactLogText } from './redaction.ts';
import { shellWord } from './shellWord.ts';

const OSASCRIPT = '/usr/bin/osascript';
const MAX_COMMAND = 64 * 1024;
const SCRIPT_TIMEOUT_MS = 170_000;
const SCRIPT_OUTPUT = 4096;
/** Of the helper's one record, with both outputs of the command in it. */
const MAX_OPERATION_OUTPUT = 8 * 1024 * 1024;
const MAX_OPERATIONS = 64;
const SHOWN_COMMAND = 300;
/** Cleared at each start of the computer, and only root writes there. */
const ROOT_FOLDER = '/var/run';

const noNul = (value: string) => !value.includes('\0');
const readStart = record({
  operationId: like(/^[A-Za-z0-9][A-Za-z0-9_.:-]{0,127}$/),
  argv: list(where(text(8192, 0), noNul), 64, 1),
  cwd: where(text(4096), value => value.startsWith('/') && noNul(value)),
  timeoutMs: int(1000, 8 * 3_600_000),
}); // assumed

const readRefusal = record({ ok: is(false) });
const readDone = record({
  ok: is(true),
  stdout: text(undefined, 0),
  stderr: text(undefined, 0),
  stdoutBytes: count,
  stderrBytes: count,
  cancelled: bool,
  timedOut: bool,
});

export interface PrivilegedCommandHostOptions {
  /** The program that runs a command as root under supervision, and answers one record. Null where there is none. */
  helperPath: string | null;
  prefersChinese?(): boolean;
  platform?: NodeJS.Platform;
  spawn?: typeof startProcess;
  clock?: Clock;
  folder?: string;
  rootFolder?: string;
}

interface Operation {
  /** What was asked for: the same id never stands for something else. */
  asked: string;
  child: ChildProcess;
  directory: string;
  cancelPath: string;
  cancelled: boolean;
  result: JsonRecord | null;
  finishedAt: number | null;
}

class PrivilegedError extends Error {
  readonly code: string;
  constructor(code: string) {
    super(code);
    this.code = code;
  }
}

const sha256 = (bytes: string | Buffer) => createHash('sha256').update(bytes).digest('hex');

export class PrivilegedCommandHost {
  readonly #options: PrivilegedCommandHostOptions;
  readonly #operations = new Map<string, Operation>();
  /** Taken before any work is accepted, so that nothing can exchange the helper while a question is open. */
  readonly #helperDigest: string | null;

  constructor(options: PrivilegedCommandHostOptions) {
    this.#options = options;
    this.#helperDigest = digestOf(options.helperPath);
  }

  /** One approved command. Asked again with the same id, it answers for the operation that is there. */
  start(args: unknown): { operationId: string } {
    this.#requireMac();
    const { helperPath, folder = tmpdir(), prefersChinese = () => false } = this.#options;
    const asked = readStart(args);
    if (!asked) throw new PrivilegedError('privileged_command_invalid');
    const { operationId } = asked;
    const request = JSON.stringify(asked);
    const held = this.#operations.get(operationId);
    if (held && held.asked !== request) throw new PrivilegedError('privileged_command_invalid');
    if (held) return { operationId };
    if (helperPath === null || this.#helperDigest === null) throw new PrivilegedError('privileged_helper_missing');

    const directory = fs.mkdtempSync(join(folder, 'vesk-privileged-'));
    const cancelPath = join(directory, 'cancel');
    const requestPath = join(directory, 'request.json');
    fs.writeFileSync(requestPath, request, { flag: 'wx', mode: 0o600 });
    const command = this.#rootCommand({ helperPath, requestPath, request, directory });
    const whole = onOneLine(asked.argv.join(' '));
    const shown = cut(whole, SHOWN_COMMAND);
    const left = whole.length - shown.length;
    const child = this.#authenticate(
      command,
      prefersChinese()
        ? `VeskBrell：请验证身份，以管理员身份运行一次你刚刚批准的命令：\n${shown}${left > 0 ? `…（还有 ${left} 个字符）` : ''}`
        : `VeskBrell: authenticate to run the command that you just approved as an administrator, once:\n${shown}${left > 0 ? `… (${left} more characters)` : ''}`,
    );
    const operation: Operation = {
      asked: request,
      child,
      directory,
      cancelPath,
      cancelled: false,
      result: null,
      finishedAt: null,
    };
    this.#operations.set(operationId, operation);
    this.#forgetOldest();
    this.#follow(operation);
    return { operationId };
  }

  status(operationId: string): JsonRecord {
    const { result } = this.#operation(operationId);
    return result ? { operationId, state: 'done', result } : { operationId, state: 'pending' };
  }

  cancel(operationId: string): { cancelled: true } {
    this.#cancel(this.#operation(operationId));
    return { cancelled: true };
  }

  /** Nobody is left who could take the answers. */
  dispose(): void {
    for (const operation of this.#operations.values()) this.#cancel(operation);
  }

  /** A fixed script of this application's own. The code is null for one that did not run to its end. */
  async runAdministratorScript(
    command: string,
    prompt: string,
    timeoutMs = SCRIPT_TIMEOUT_MS,
  ): Promise<{ code: number | null; stdout: string }> {
    this.#requireMac();
    if (typeof command !== 'string' || command === '' || command.length > MAX_COMMAND || !noNul(command)) {
      throw new PrivilegedError('privileged_command_invalid');
    }
    const { clock = systemClock } = this.#options;
    const child = this.#authenticate(command, prompt);
    return new Promise(resolve => {
      const decoder = new TextDecoder();
      let stdout = '';
      const end = (code: number | null) => {
        stopTimer();
        resolve({ code, stdout });
      };
      const stopTimer = clock.after(Math.max(1000, timeoutMs), () => {
        child.kill('SIGTERM');
        end(null);
      });
      child.stdout?.on('data', (chunk: Buffer) => {
        if (stdout.length < SCRIPT_OUTPUT) stdout += decoder.decode(chunk, { stream: true });
        stdout = stdout.slice(0, SCRIPT_OUTPUT);
      });
      child.on('error', () => end(null));
      child.on('close', code => end(code));
    });
  }

  #requireMac() {
    const { platform = process.platform } = this.#options;
    if (platform !== 'darwin') throw new PrivilegedError('privileged_platform_unsupported');
  }

  #operation(operationId: string): Operation {
    const operation = this.#operations.get(operationId);
    if (!operation) throw new PrivilegedError('privileged_operation_unknown');
    return operation;
  }

  /** Both texts become one literal each: nothing in them can end it. */
  #authenticate(command: string, prompt: string): ChildProcess {
    const { spawn = startProcess } = this.#options;
    const statement = `do shell script ${JSON.stringify(command)} with administrator privileges with prompt ${JSON.stringify(prompt)}`;
    const child = spawn(OSASCRIPT, ['-e', statement], {
      env: buildChildEnv('privileged-auth'),
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    // It may repeat the command, or tell of the authentication.
    child.stderr?.resume();
    return child;
  }

  /**
   * Helper and request lie where the person's own programs can write. So root copies both into a folder of its own first,
   * and runs the copies only if they are what was approved.
   */
  #rootCommand(of: { helperPath: string; requestPath: string; request: string; directory: string }): string {
    const { rootFolder = ROOT_FOLDER } = this.#options;
    const refused = `{ /bin/rm -rf "$vesk_d"; /bin/echo '{"ok":false}'; exit 0; }`;
    const copy = (from: string, name: string, digest: string) =>
      `/bin/cat ${shellWord(from)} > "$vesk_d/${name}" && vesk_h=$(/usr/bin/shasum -a 256 "$vesk_d/${name}") && ` +
      `[ "\${vesk_h%% *}" = ${shellWord(digest)} ] || ${refused}`;
    return [
      'umask 077',
      `vesk_d=$(/usr/bin/mktemp -d ${shellWord(join(rootFolder, 'veskbrell-command.XXXXXXXX'))}) || exit 1`,
      copy(of.helperPath, 'helper', this.#helperDigest ?? ''),
      copy(of.requestPath, 'request.json', sha256(of.request)),
      '/bin/chmod 700 "$vesk_d/helper"',
      `"$vesk_d/helper" "$vesk_d/request.json" ${shellWord(of.directory)}`,
      'vesk_c=$?',
      '/bin/rm -rf "$vesk_d"',
      'exit $vesk_c',
    ].join('; ');
  }

  #follow(operation: Operation) {
    const { clock = systemClock } = this.#options;
    let chunks: Buffer[] = [];
    let size = 0;
    operation.child.stdout?.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= MAX_OPERATION_OUTPUT) chunks.push(chunk);
      else chunks = [];
    });
    const end = (code: number | null) => {
      if (operation.result) return;
      const output = size > MAX_OPERATION_OUTPUT ? null : Buffer.concat(chunks).toString('utf8');
      chunks = [];
      operation.result = outcomeOf(code, output, operation.cancelled);
      operation.finishedAt = clock.now();
      if (operation.result['ok'] === true) fs.rmSync(operation.directory, { recursive: true, force: true });
      // The authentication may yet succeed: then the helper finds this, and starts nothing.
      else mark(operation.cancelPath);
    };
    operation.child.on('error', () => end(null));
    operation.child.on('close', end);
  }

  #cancel(operation: Operation) {
    if (operation.result) return;
    operation.cancelled = true;
    mark(operation.cancelPath);
    // What runs as root watches the marker itself; before that only the prompt is open.
    if (!fs.existsSync(join(operation.directory, 'running'))) operation.child.kill('SIGTERM');
  }

  #forgetOldest() {
    for (const [operationId, { result }] of this.#operations) {
      if (this.#operations.size <= MAX_OPERATIONS) return;
      if (result) this.#operations.delete(operationId);
    }
  }
}

function outcomeOf(code: number | null, output: string | null, wasCancelled: boolean): JsonRecord {
  const failure = (otherwise: string) => ({
    ok: false,
    code: wasCancelled ? 'privileged_cancel_outcome_unknown' : otherwise,
  });
  if (output === null) return { ok: false, code: 'privileged_output_invalid' };
  if (code !== 0) return failure('privileged_authentication_cancelled_or_failed');
  const answer = parsedJson(output);
  if (readRefusal(answer)) return { ok: false, code: 'privileged_helper_refused' };
  const done = readDone(answer);
  if (!done || !isRecord(answer)) return failure('privileged_output_invalid');
  const signal = own(answer, 'signal');
  return {
    ...answer,
    ...done,
    stdout: redactLogText(done.stdout),
    stderr: redactLogText(done.stderr),
    ...(typeof signal === 'number' && { signal: signalName(signal) }),
    administrator: true,
    executionMode: 'unsandboxed_one_shot_granted',
  };
}

const signalName = (number: number) =>
  Object.entries(constants.signals).find(([, value]) => value === number)?.[0] ?? null;

/** Whoever marked first has marked for all. Never through a link. */
function mark(path: string) {
  try {
    fs.writeFileSync(path, '', { flag: 'wx', mode: 0o600 });
  } catch {
    // It is there, or its folder is gone and nothing can start any more.
  }
}

function digestOf(path: string | null): string | null {
  try {
    return path === null ? null : sha256(fs.readFileSync(path));
  } catch {
    return null;
  }
}
