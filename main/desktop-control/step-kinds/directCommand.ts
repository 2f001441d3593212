/**
 * Runs a command in a process of our own, without the Local Runner and its sandbox. The application never does: it is here
 * for builds that have no Runner and switch it on in their code.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import { realpath as realPathOf } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import { type Clock, every, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { OutputTail } from '../../../shared/outputTail.ts';
import { isInside } from '../../shared/files/fileNames.ts';
import { buildChildEnv } from '../../shared/platform/childEnvironment.ts';
import { guardedSignal, ownedChildPid } from '../../shared/platform/processSignalGuard.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import { DESKTOP_COMMAND_LIMITS, type DesktopCommandCwd, type DesktopCommandParams } from './commandParams.ts';

export const DESKTOP_COMMAND_RUNNER_BOUND = 'desktop_command_project_runner_bound';
export const RUNNER_BOUND_MESSAGE =
  'The Local Runner manages this folder: run commands there through the agent of the project’s chat, or its terminal.';

export interface CommandFolders {
  homeDir(): string;
  /** Of a project that was imported on this computer. */
  projectRoot(projectId: string): string | null;
  runnerBoundRoot?(projectId: string): boolean;
  /** The folders that the Local Runner manages. */
  runnerBoundRoots?(): readonly string[];
  /** What is allowed below the home; all of it when not given. */
  homePaths?(): readonly string[];
  realpath?(path: string): Promise<string>;
  isDirectory?(path: string): boolean;
}

export interface DirectCommandOptions extends CommandFolders {
  log: Pick<Log, 'warn'>;
  clock?: Clock;
}

const directoryHere = (path: string) => statSync(path).isDirectory();

/** The real folder in which the command runs. */
export async function resolveDesktopCommandCwd(cwd: DesktopCommandCwd, of: CommandFolders): Promise<string> {
  const { realpath = realPathOf, isDirectory = directoryHere, homePaths = () => [''] } = of;
  const refuse = (code: string, message: string) => new DesktopControlError(`desktop_command_cwd_${code}`, message);
  const bound = () => new DesktopControlError(DESKTOP_COMMAND_RUNNER_BOUND, RUNNER_BOUND_MESSAGE);
  const isProject = cwd.base === 'project';
  if (isProject && of.runnerBoundRoot?.(cwd.projectId)) throw bound();
  const base = isProject ? of.projectRoot(cwd.projectId) : of.homeDir();
  if (!base || !isAbsolute(base)) {
    throw refuse('not_allowed', 'The working directory base is not available on this desktop.');
  }
  const real = (path: string) => realpath(path).catch(() => null);
  const [realBase, target] = [await real(base), await real(join(base, cwd.path))];
  if (realBase === null || target === null) throw refuse('missing', 'The working directory does not exist.');
  if (!isInside(realBase, target)) throw refuse('escape', 'The working directory resolves outside its base.');
  for (const root of (of.runnerBoundRoots?.() ?? []).filter(isAbsolute)) {
    const managed = (await real(root)) ?? resolve(root);
    const overlaps = isProject && (isInside(managed, realBase) || isInside(realBase, managed));
    if (isInside(managed, target) || overlaps) throw bound();
  }
  if (!isProject) {
    const allowed = await Promise.all(homePaths().map(path => (path === '' ? realBase : real(join(realBase, path)))));
    if (!allowed.some(folder => folder !== null && isInside(folder, target))) {
      throw refuse('not_allowed', 'The working directory is outside the allowed home directories.');
    }
  }
  let isThere = false;
  try {
    isThere = isDirectory(target);
  } catch {
    // As good as none.
  }
  if (!isThere) throw refuse('missing', 'The working directory is not a directory.');
  return target;
}

const LABEL = 'Desktop command';

/** Settles once the process has ended. `checkpoint` may throw meanwhile: then the command is stopped, and that thrown. */
export function runDesktopCommand(
  command: string,
  cwd: string,
  timeoutMs: number,
  checkpoint: () => void,
  { log, clock = systemClock, spawnProcess = spawn }: RunOptions,
) {
  const { captureTailBytes, receiptTailBytes, killGraceMs, checkpointMs } = DESKTOP_COMMAND_LIMITS;
  const notStarted = () => new DesktopControlError('desktop_command_spawn_failed', 'The command could not be started.');
  let child: ChildProcess;
  try {
    child = spawnProcess('/bin/sh', ['-c', command], {
      cwd,
      detached: true,
      env: buildChildEnv('desktop-command'),
      stdio: ['ignore', 'pipe', 'pipe'],
    });
  } catch {
    return Promise.reject(notStarted());
  }
  const tails = { stdout: new OutputTail(captureTailBytes), stderr: new OutputTail(captureTailBytes) };
  child.stdout?.on('data', chunk => tails.stdout.push(chunk));
  child.stderr?.on('data', chunk => tails.stderr.push(chunk));

  let timedOut = false;
  let aborted: { error: unknown } | null = null;
  const timers: (() => void)[] = [];
  const signal = (name: NodeJS.Signals) => {
    const owned = ownedChildPid(child);
    if ('pid' in owned) guardedSignal(owned.pid, name, { group: true, log, label: LABEL });
  };
  let isStopping = false;
  function stop() {
    signal('SIGTERM');
    if (isStopping) return;
    isStopping = true;
    timers.push(
      clock.after(killGraceMs, () => {
        signal('SIGKILL');
        // What it left in the background may hold them open for ever.
        child.stdout?.destroy();
        child.stderr?.destroy();
      }),
    );
  }
  timers.push(
    clock.after(timeoutMs, () => {
      timedOut = true;
      stop();
      // The shell may have ended long ago, with a child of its own at the pipes.
      if (child.exitCode !== null || child.signalCode !== null) {
        child.stdout?.destroy();
        child.stderr?.destroy();
      }
    }),
    every(clock, checkpointMs, () => {
      if (aborted) return;
      try {
        checkpoint();
      } catch (error) {
        aborted = { error };
        stop();
      }
    }),
  );

  return new Promise<DesktopCommandOutcome>((resolve, reject) => {
    const settle = () => {
      for (const end of timers.splice(0)) end();
    };
    child.on('error', () => {
      settle();
      reject(notStarted());
    });
    child.on('close', (code, endedBy) => {
      settle();
      if (aborted) return reject(aborted.error);
      resolve({
        exitCode: code !== null && code >= 0 && code <= 255 ? code : null,
        signal: endedBy !== null && /^SIG[A-Z0-9]{1,16}$/.test(endedBy) ? endedBy : null,
        timedOut,
        stdoutTail: tails.stdout.text(receiptTailBytes),
        stderrTail: tails.stderr.text(receiptTailBytes),
        stdoutBytes: tails.stdout.total,
        stderrBytes: tails.stderr.total,
        cwdRealpathChecked: true,
      });
    });
  });
}

interface RunOptions extends Pick<DirectCommandOptions, 'log' | 'clock'> {
  spawnProcess?: typeof spawn;
}

export interface DesktopCommandOutcome {
  exitCode: number | null;
  signal: string | null;
  timedOut: boolean;
  stdoutTail: string;
  stderrTail: string;
  stdoutBytes: number;
  stderrBytes: number;
  cwdRealpathChecked: true;
}

export async function runDirectly(
  { command, timeoutMs, cwd }: DesktopCommandParams,
  checkpoint: () => void,
  options: DirectCommandOptions,
): Promise<DesktopCommandOutcome> {
  const folder = await resolveDesktopCommandCwd(cwd, options);
  checkpoint();
  return runDesktopCommand(command, folder, timeoutMs, checkpoint, options);
}
