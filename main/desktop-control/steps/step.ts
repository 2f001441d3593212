/** One step on the desktop, as all that take part in it see it. */
import type { Clock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { InputAuthority } from '../companion/computerGate.ts';
import type { DesktopControlPlatform } from '../screen/desktopControlPlatform.ts';
import type { StepPresenter } from '../step-kinds/stepPresenter.ts';

export type AbortReason =
  /** Core took the step back, or its lease is gone. */
  | 'revoked'
  | 'user_takeover'
  | 'session_lost'
  | 'context_changed'
  | 'timed_out'
  /** The application quits. */
  | 'closed';

/** The step was stopped from outside. */
export class DesktopControlAborted extends Error {
  override name = 'DesktopControlAborted';
  readonly reason: AbortReason;
  constructor(reason: AbortReason) {
    super(`The step was stopped: ${reason}.`);
    this.reason = reason;
  }
}

/** What remains from one step to the next. */
export interface LastActedApp {
  bundleId: string;
  name: string | null;
  at: number;
}

export interface StepWorld {
  platform: DesktopControlPlatform;
  presenter: StepPresenter | null;
  clock: Clock;
  log: Pick<Log, 'info' | 'warn'>;
  memory: { lastActedApp: LastActedApp | null };
  targetActivationTimeoutMs?: number;
  frontmostPollMs?: number;
}

export interface Step extends StepWorld, InputAuthority {
  capability: string;
  params: JsonRecord;
  /** What the receipt will tell. */
  evidence: JsonRecord;
  /** Before every effect: it throws once the step has to stop. */
  checkpoint(): void;
  /**
   * Right before everything that changes something: from now on the step is never done again. Throws while the person is
   * being asked something, which only they may answer.
   */
  begin(): void;
  /** What the step was for has happened: from now on the person's hand ends the looking, and not the step. */
  acted(): void;
  /** Whether the person has taken over, or the time is over, since the input was done. */
  isCutShort(): boolean;
}

export function tellPresenter(step: StepWorld, call: (presenter: StepPresenter) => unknown): void {
  const failed = (error: unknown) =>
    step.log.warn(`Desktop control overlay call failed: ${messageOf(error).slice(0, 120) || 'unknown'}`);
  try {
    if (step.presenter) Promise.resolve(call(step.presenter)).catch(failed);
  } catch (error) {
    failed(error);
  }
}
