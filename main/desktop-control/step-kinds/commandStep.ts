/**
 * Runs one confirmed command line for a desktop step: in the Local Runner, or not at all.
 * `DESKTOP_COMMAND_PRIVACY_FOLDERS` and the form of the Runner's answer are assumed.
 */
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { tailText } from '../../../shared/outputTail.ts';
import { ifReads, isRecord, type JsonRecord, or, orNull, record } from '../../../shared/reading/read.ts';
import { bool, count, int, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { codeOfFailure } from '../../runner/connection/hostError.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import {
  DESKTOP_COMMAND_LIMITS,
  DESKTOP_RUN_COMMAND,
  type DesktopCommandParams,
  parseDesktopCommandParams,
} from './commandParams.ts';
import { desktopCommandRefusal, leadsWithSudo } from './commandPolicy.ts';
import type { DesktopControlExtension, StepHold } from './controlExtension.ts';
import { type DirectCommandOptions, runDirectly } from './directCommand.ts';
import { heldWork } from './heldWork.ts';

export const DESKTOP_COMMAND_SHELL = '/bin/sh';
export const DESKTOP_COMMAND_UNISOLATED_DISABLED = 'desktop_command_unisolated_disabled';
export const DESKTOP_COMMAND_UNISOLATED_MESSAGE =
  'Commands run only in the Local Runner, which this build does not have; nothing ran.';
/** The Runner may wait for an administrator to authenticate. */
export const DESKTOP_COMMAND_EXECUTION_MARGIN_MS = 180_000;

export const DESKTOP_COMMAND_RUNNER_UNAVAILABLE_CODES: ReadonlySet<string> = new Set([
  'runner_unavailable',
  'runner_not_installed',
  'runner_capability_required',
  'runner_process_run_unsupported',
  'runner_home_access_unsupported',
  'runner_network_unsupported',
  'runner_privileged_commands_unsupported',
  'runner_method_unsupported',
]);
/** The command was on its way: nobody knows whether it ran. */
const UNKNOWN_OUTCOME_CODES = ['runner_disconnected', 'runner_request_timeout'];

/** For which macOS asks the person before a program may look into them. */
export const DESKTOP_COMMAND_PRIVACY_FOLDERS = ['Desktop', 'Documents', 'Downloads', 'Pictures', 'Movies'] as const;
const readHint = record({ kind: is('macos_privacy'), folder: oneOf(DESKTOP_COMMAND_PRIVACY_FOLDERS) });
/** Never the Runner's own words. */
export const desktopCommandPrivacyHint = (value: unknown) => readHint(value) ?? null;

export function desktopCommandRunnerError(code: string): DesktopControlError {
  if (code === 'sandbox_unavailable') {
    return new DesktopControlError(
      'desktop_command_sandbox_unavailable',
      'The Local Runner sandbox is unavailable on this computer, so the command was not run.',
    );
  }
  if (code === 'runner_home_scope_unsupported') {
    return new DesktopControlError(
      'desktop_command_home_scope_unsupported',
      'This computer’s Local Runner is too old to work in folders of the home; the command was not run.',
    );
  }
  if (DESKTOP_COMMAND_RUNNER_UNAVAILABLE_CODES.has(code)) {
    return new DesktopControlError(
      'desktop_command_runner_unavailable',
      'The Local Runner is not available (or too old for isolated commands), so the command was not run.',
    );
  }
  if (UNKNOWN_OUTCOME_CODES.includes(code)) {
    return new DesktopControlError(
      'desktop_command_outcome_unknown',
      `The Local Runner did not say how the command ended (${code}).`,
    );
  }
  return new DesktopControlError('desktop_command_runner_refused', `The Local Runner refused the command (${code}).`);
}

const readExitCode = orNull(int(0, 255));
const readSignal = orNull(like(/^SIG[A-Z0-9]{1,16}$/));
const output = or(text(undefined, 0), '');
/** What the Runner says of a command that it ran. */
const readResult = record({
  state: ifReads(text(64)),
  exitCode: readExitCode,
  signal: readSignal,
  timedOut: or(bool, false),
  stdout: output,
  stderr: output,
  stdoutBytes: ifReads(count),
  stderrBytes: ifReads(count),
});

const encoder = new TextEncoder();

function outcomeOf(answer: unknown): JsonRecord {
  const result = readResult(isRecord(answer) ? answer : {})!;
  if (result.state === 'spawn_failed') {
    throw new DesktopControlError('desktop_command_spawn_failed', 'The command could not be started.');
  }
  const [stdout, stderr] = [result.stdout, result.stderr].map(printed => encoder.encode(printed)) as [
    Uint8Array,
    Uint8Array,
  ];
  const { receiptTailBytes } = DESKTOP_COMMAND_LIMITS;
  const privacyHint = desktopCommandPrivacyHint(isRecord(answer) && answer['privacyHint']);
  return {
    exitCode: result.exitCode,
    signal: result.signal,
    timedOut: result.timedOut,
    stdoutTail: tailText(stdout, receiptTailBytes),
    stderrTail: tailText(stderr, receiptTailBytes),
    stdoutBytes: result.stdoutBytes ?? stdout.length,
    stderrBytes: result.stderrBytes ?? stderr.length,
    ...(privacyHint && { privacyHint }),
  };
}

export interface DesktopCommandOptions {
  /** Runs it in the Local Runner. Its failures carry a code. */
  runnerExecute?(request: JsonRecord): Promise<unknown>;
  /** Ends what the Runner runs for this step. */
  runnerStop?(commandId: string): unknown;
  /** The Runner's id of the folder that is bound for a project. */
  rootIdForProject(projectId: string): string | null;
  /** Whether the Runner asks for an administrator itself where a command begins with sudo. */
  asksForAdministrator?(): boolean;
  /** In this process, without a sandbox. No setting can switch it on. */
  unisolatedExecution?: 'enabled';
  direct?: DirectCommandOptions;
  clock?: Clock;
}

export function createDesktopCommandExtension(options: DesktopCommandOptions): DesktopControlExtension {
  const { runnerExecute, runnerStop, clock = systemClock } = options;

  function requestOf({ command, timeoutMs, cwd, network }: DesktopCommandParams, hold: StepHold, isElevated: boolean) {
    const request = {
      argv: [DESKTOP_COMMAND_SHELL, '-c', command],
      purpose: 'desktop_step',
      timeoutMs,
      taskRunId: hold.commandId,
      ...(network && { network }),
      ...(isElevated && { privilegedChatCommands: true }),
    };
    if (cwd.base === 'home') {
      const { homeAccess } = hold;
      // Without either it gets an empty folder of its own.
      return { ...request, ...((cwd.path || homeAccess) && { homeCwd: cwd.path }), ...(homeAccess && { homeAccess }) };
    }
    const rootId = options.rootIdForProject(cwd.projectId);
    if (rootId === null) {
      throw new DesktopControlError(
        'desktop_command_folder_not_bound',
        'The project has no folder on this computer; the command was not run.',
      );
    }
    return { ...request, rootId, ...(cwd.path && { cwd: cwd.path }) };
  }

  return {
    capability: DESKTOP_RUN_COMMAND,
    available: platform => platform === 'darwin',
    executionTimeoutMs: () => DESKTOP_COMMAND_LIMITS.maxTimeoutMs + DESKTOP_COMMAND_EXECUTION_MARGIN_MS,
    async execute(params, evidence, hold) {
      const parsed = parseDesktopCommandParams(params);
      const privilegedWorkflow = runnerExecute !== undefined && (options.asksForAdministrator?.() ?? false);
      const refusal = desktopCommandRefusal(parsed.command, { privilegedWorkflow });
      if (refusal !== null) throw new DesktopControlError('desktop_command_forbidden', refusal);
      const done = (command: JsonRecord) => ({ ...evidence, outcomeCode: 'desktop_command_finished', command });
      if (!runnerExecute) {
        if (options.unisolatedExecution !== 'enabled' || !options.direct) {
          throw new DesktopControlError(DESKTOP_COMMAND_UNISOLATED_DISABLED, DESKTOP_COMMAND_UNISOLATED_MESSAGE);
        }
        return done({ ...(await runDirectly(parsed, hold.checkpoint, options.direct)) });
      }
      const request = requestOf(parsed, hold, privilegedWorkflow && leadsWithSudo(parsed.command));
      hold.checkpoint();
      const running = runnerExecute(request).catch((error: unknown) => {
        throw desktopCommandRunnerError(codeOfFailure(error, 'error'));
      });
      const answer = await heldWork(running, hold, {
        clock,
        everyMs: DESKTOP_COMMAND_LIMITS.checkpointMs,
        stop: () => runnerStop?.(hold.commandId),
      });
      return done(outcomeOf(answer));
    },
  };
}
