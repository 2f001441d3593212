/** What a kind of desktop step is to the executor, which claims it, keeps its lease and settles it with Core. */
import type { JsonRecord } from '../../../shared/reading/read.ts';

/** What the receipt tells Core of a step that was done. */
export type StepEvidence = Readonly<Record<string, unknown>>;

/** What the executor hands a step beside its parameters. */
export interface StepHold {
  /** Before every effect: it throws once the step has to stop. */
  checkpoint(): void;
  /** Names the step, also to the Local Runner. */
  commandId: string;
  /** How far a command may reach into the home folder, where Core has decided that. */
  homeAccess: 'read' | 'read_write' | null;
  /** Keeps something for the receipt at Core, and resolves with its attachment id. */
  attach(purpose: string, mimeType: string, bytes: Uint8Array): Promise<string>;
}

export interface DesktopControlExtension {
  /** The step's `action`, too. */
  capability: string;
  /** Asked anew for each claim. */
  available(platform: NodeJS.Platform): boolean;
  executionTimeoutMs(): number;
  /** It cannot press or type anything, so it may be done while the person is being asked something. */
  pressesNothing?: true;
  /** Resolves with the evidence so far and its own. */
  execute(params: JsonRecord, evidence: StepEvidence, hold: StepHold): Promise<StepEvidence>;
}
