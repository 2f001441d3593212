/** Runs one script for one application, for a desktop step: in the Local Runner, or not at all. */
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { tailText } from '../../../shared/outputTail.ts';
import { ifReads, isRecord, type JsonRecord, or, orNull, readable, record } from '../../../shared/reading/read.ts';
import { int, like, oneOf, text } from '../../../shared/reading/values.ts';
import { codeOfFailure } from '../../runner/connection/hostError.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import {
  DESKTOP_APP_SCRIPT,
  DESKTOP_APP_SCRIPT_LIMITS,
  desktopAppScriptRunnerError,
  desktopAppScriptRunnerReason,
  parseDesktopAppScriptParams,
} from './appScriptParams.ts';
import type { DesktopControlExtension, StepHold } from './controlExtension.ts';
import { heldWork } from './heldWork.ts';

const limits = DESKTOP_APP_SCRIPT_LIMITS;
const CHECKPOINT_MS = 500;
const PURPOSE = 'app_script_output';
const FAILURES = [
  'automation_not_allowed',
  'program_missing',
  'sandbox_unavailable',
  'timed_out',
  'script_error',
] as const;
/** Then nothing ran: the step has failed. A script that ran says itself how it ended. */
const NOTHING_RAN: Readonly<Record<string, string>> = {
  automation_not_allowed: 'macOS does not let VeskBrell control this app; nothing ran.',
  program_missing: 'The app is not installed on this computer; nothing ran.',
  sandbox_unavailable: 'The Local Runner sandbox is unavailable, so the script did not run.',
};

const encoder = new TextEncoder();
/** The end of a text, as the receipt carries it. */
export const tail = (value: unknown): string =>
  tailText(encoder.encode(typeof value === 'string' ? value : ''), limits.tailBytes);

const output = record({
  name: like(/^[A-Za-z0-9._-]{1,128}$/),
  mimeType: ifReads(text(128)),
  dataBase64: ifReads(text()),
});
const readRun = record({
  outputs: or(readable(output, { keep: limits.outputs }), []),
  stdout: or(text(undefined, 0), ''),
  stderr: or(text(undefined, 0), ''),
  durationMs: orNull(int(0, limits.durationMs)),
  failure: orNull(oneOf(FAILURES)),
}); // assumed

const IMAGES = ['image/png', 'image/jpeg', 'image/webp'];

export interface DesktopAppScriptOptions {
  isSwitchedOn(): boolean;
  /** Its failures carry a code. */
  runAppScript(params: JsonRecord): Promise<unknown>;
  /** Ends what the Runner runs for this step. */
  runnerStop?(commandId: string): unknown;
  clock?: Clock;
}

export function createDesktopAppScriptExtension(options: DesktopAppScriptOptions): DesktopControlExtension {
  const { isSwitchedOn, runAppScript, runnerStop, clock = systemClock } = options;

  /** Its pictures go to Core. One that does not get there takes nothing back of what the script did. */
  async function outputsOf(outputs: NonNullable<ReturnType<typeof readRun>>['outputs'], { attach }: StepHold) {
    const told: JsonRecord[] = [];
    let attached = 0;
    for (const { name, mimeType, dataBase64 = '' } of outputs) {
      const isPicture = IMAGES.some(image => image === mimeType) && dataBase64 !== '';
      const one: JsonRecord = { name, ...(mimeType && { mimeType }) };
      told.push(one);
      if (!isPicture || attached === limits.attachments || dataBase64.length > limits.attachmentBytes * 1.4) continue;
      const bytes = Buffer.from(dataBase64, 'base64');
      if (bytes.length === 0 || bytes.length > limits.attachmentBytes) continue;
      try {
        one['attachmentId'] = await attach(PURPOSE, mimeType!, bytes);
        attached++;
      } catch (error) {
        if (!(error instanceof DesktopControlError)) throw error;
      }
    }
    return told;
  }

  return {
    capability: DESKTOP_APP_SCRIPT,
    available: platform => platform === 'darwin' && isSwitchedOn(),
    // The Runner answers a script that took all its time only then.
    executionTimeoutMs: () => limits.durationMs + limits.marginMs,
    async execute(params, evidence, hold) {
      const asked = parseDesktopAppScriptParams(params, hold.commandId);
      hold.checkpoint();
      const running = runAppScript(asked).catch((error: unknown) => {
        throw desktopAppScriptRunnerError(
          codeOfFailure(error, 'error'),
          desktopAppScriptRunnerReason(error),
          asked.app,
        );
      });
      const answer = await heldWork(running, hold, {
        clock,
        everyMs: CHECKPOINT_MS,
        stop: () => runnerStop?.(hold.commandId),
      });
      const run = readRun(isRecord(answer) ? answer : {})!;
      if (run.failure !== null && Object.hasOwn(NOTHING_RAN, run.failure)) {
        throw new DesktopControlError(`desktop_app_script_${run.failure}`, NOTHING_RAN[run.failure]!);
      }
      const { durationMs, failure } = run;
      return {
        ...evidence,
        outcomeCode: 'desktop_app_script_finished',
        appScript: {
          app: asked.app,
          failure,
          durationMs,
          stdoutTail: tail(run.stdout),
          stderrTail: tail(run.stderr),
          outputs: await outputsOf(run.outputs, hold),
        },
      };
    },
  };
}
