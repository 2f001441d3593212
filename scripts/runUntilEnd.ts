import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export interface Program {
  command: string;
  /** What the program itself needs, before the arguments of the application. */
  options: string[];
}

/** Runs an application on Electron or its stand-in, anew as often as it asks for that. Answers its exit code. */
export async function runUntilEnd(program: Program, args: string[], env: NodeJS.ProcessEnv): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'start-'));
  const note = join(folder, 'again.json');
  const environment: NodeJS.ProcessEnv = { ...env, START_AGAIN: note };
  // Set in terminals of programs that are built on Electron, it would make a plain Node of ours.
  delete environment['ELECTRON_RUN_AS_NODE'];
  let given = ['--require', join(import.meta.dirname, 'startAgain.cjs'), ...args];
  try {
    for (;;) {
      const code = await run(program, given, environment);
      if (!existsSync(note)) return code;
      given = JSON.parse(readFileSync(note, 'utf8')) as string[];
      rmSync(note);
    }
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

function run({ command, options }: Program, args: string[], env: NodeJS.ProcessEnv): Promise<number> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, [...options, ...args], { stdio: 'inherit', env });
    // A terminal tells the whole group of Ctrl+C, so here it is only waited for.
    const pass = (signal: NodeJS.Signals) => void (signal === 'SIGINT' || child.kill(signal));
    const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
    for (const signal of signals) process.on(signal, pass);
    child.once('error', reject);
    child.once('close', code => {
      for (const signal of signals) process.removeListener(signal, pass);
      resolve(code ?? 1);
    });
  });
}
