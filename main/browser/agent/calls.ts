/** One call of the assistant, and what ends it before its time. */
import type {
  HostBrowserActionRequestV1,
  HostBrowserActionResultV1,
} from '../../../core-contracts/browser/actionRecords.ts';
import type { ArgumentsOfTool, InAppBrowserToolName } from '../../../core-contracts/browser/toolArguments.ts';
import type { Clock } from '../../../shared/clock.ts';
import { pause } from '../../../shared/clock.ts';
import type { BrowserRun } from './browserRuns.ts';

export type ActionArgs = HostBrowserActionRequestV1['args'];
export type ActionResult = HostBrowserActionResultV1;
export type RefusedReason = Extract<ActionResult, { outcome: 'refused' }>['reason'];

/** The person took the tab over or stopped the assistant. No catch on the way may turn it into something else. */
export class CallAborted extends Error {
  override readonly name = 'CallAborted';
  constructor() {
    super('user_takeover');
  }
}

export class CallRefused extends Error {
  override readonly name = 'CallRefused';
  readonly reason: RefusedReason;
  readonly detail: string | undefined;
  constructor(reason: RefusedReason, detail?: string) {
    super(reason);
    this.reason = reason;
    this.detail = detail;
  }
}

export class Failure extends Error {
  override readonly name = 'Failure';
  readonly code: string;
  readonly detail: string | undefined;
  constructor(code: string, detail?: string) {
    super(code);
    this.code = code;
    this.detail = detail;
  }
}

/** Pages build parts anew, and fill the rows of a list anew: the same may stand elsewhere there. */
export class Gone extends Failure {
  constructor(detail = 'The element is gone from the page: take a new browser.snapshot.') {
    super('element_not_found', detail);
  }
}

/** The page can't be scrolled to where it is. */
export class OutOfView extends Failure {
  constructor(detail: string) {
    super('element_not_visible', detail);
  }
}

/** Where nobody can tell whether the page took an input. */
export const MAY_HAVE_COUNTED = 'It may have been done all the same: take a new browser.snapshot before trying again.';

export const CLIPBOARD = 'What the user has copied or selected is theirs alone: use browser.type.';
/** Of what a page says or holds. */
export const MAX_SHOWN = 200;
export const HAS_TAB = 'The user has the tab; wait until it is handed back.';
export const NOT_DOWNLOADED = 'Nothing was downloaded yet: the user is asked in the browser.';

export interface Call<Tool extends InAppBrowserToolName = InAppBrowserToolName> {
  run: BrowserRun;
  request: ActionArgs;
  tool: Tool;
  args: ArgumentsOfTool<Tool>;
  /** Also once its time is up: a press that came later would be done twice. */
  signal: AbortSignal;
}

export function stopIfAborted({ signal }: Pick<Call, 'signal'>): void {
  if (signal.aborted) throw new CallAborted();
}

export async function sleep(call: Pick<Call, 'signal'>, clock: Clock, ms: number): Promise<void> {
  await pause(clock, ms, call.signal);
  stopIfAborted(call);
}

/** For what may be missing: only the person's own hand still ends the call. */
export async function orNull<T>(work: Promise<T>): Promise<T | null> {
  try {
    return await work;
  } catch (error) {
    if (error instanceof CallAborted) throw error;
    return null;
  }
}
