import { type Cancel, type Clock, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { processSandboxState } from '../platform/sandboxPolicy.ts';
import type { SandboxVerdict } from './trustedSender.ts';

/** @public */
export { SANDBOX_ATTESTATION_CHANNEL } from '../../../window-contract/events.ts';

const ATTESTATION_MAX_MS = 5000;
const PROCESS_CHECK_MAX_MS = 2000;
const PROCESS_CHECK_EVERY_MS = 100;
const PROCESS_TYPE_CHARS = 32;

export type SandboxFailure =
  | 'preload_not_sandboxed'
  | 'context_not_isolated'
  | 'os_process_unsandboxed'
  | 'os_process_unverifiable'
  | 'attestation_missing';

export interface SandboxMonitorOptions<Page extends object> {
  /** The main window's page while it lives. */
  page(): Page | null;
  osProcessId(page: Page): number;
  processMetrics(): unknown;
  platform?: NodeJS.Platform;
  /** For developers who want to see the failure page. */
  mustFail?: boolean;
  onVerified(): void;
  /** Called once: there is no way back. */
  onFailed(failure: SandboxFailure): void;
  log: Pick<Log, 'info' | 'warn' | 'error'>;
  clock?: Clock;
}

type State = { is: 'waiting' | 'checking' | 'failed' } | { is: 'verified'; pid: number; byKernel: boolean };

/**
 * Proves anew for each document that the main window's page runs in the sandbox: by the report of its bridge, which
 * runs before any script of the page, and by what the system says of its process.
 */
export class MainWindowSandboxMonitor<Page extends object> implements SandboxVerdict<Page> {
  readonly #options: SandboxMonitorOptions<Page>;
  readonly #clock: Clock;
  #state: State = { is: 'waiting' };
  #decided = Promise.withResolvers<void>();
  /** Reports less finished loads: each document has one of both, in either order. */
  #reportsAhead = 0;
  #isWebdriver = false;
  #cancelWait: Cancel = () => {};

  constructor(options: SandboxMonitorOptions<Page>) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  handleAttestation(event: { readonly sender: object }, report: unknown): void {
    const { page, log } = this.#options;
    const contents = page();
    if (!contents || event.sender !== contents) {
      log.warn('Ignored a sandbox report that did not come from the main window.');
      return;
    }
    if (this.#state.is === 'failed') return;
    const sent = isRecord(report) ? report : {};
    const isTrue = (key: string) => own(sent, key) === true;
    this.#isWebdriver = isTrue('webdriver');
    this.#reportsAhead = Math.min(this.#reportsAhead + 1, 1);
    this.#begin('checking');
    if (!isTrue('sandboxed') || this.#options.mustFail) this.#fail('preload_not_sandboxed', sent);
    else if (!isTrue('contextIsolated')) this.#fail('context_not_isolated', sent);
    else this.#checkProcess(PROCESS_CHECK_MAX_MS);
  }

  /** The page's document finished loading; its report is there by now, or must come soon. */
  pageLoaded(): void {
    if (this.#state.is === 'failed') return;
    this.#reportsAhead--;
    if (this.#reportsAhead < 0) this.#wait(ATTESTATION_MAX_MS, () => this.#fail('attestation_missing'));
  }

  /** The page's process is gone: whatever comes next is judged anew. */
  pageGone(): void {
    if (this.#state.is === 'failed') return;
    this.#reportsAhead = 0;
    this.#begin('waiting');
  }

  isVerified(sender: Page): boolean {
    const { page, osProcessId } = this.#options;
    return this.#state.is === 'verified' && sender === page() && osProcessId(sender) === this.#state.pid;
  }

  pending(): Promise<unknown> | null {
    return this.#state.is === 'waiting' || this.#state.is === 'checking' ? this.#decided.promise : null;
  }

  /** Null when nobody knows: not yet checked, or a system that does not tell. */
  mainWindowSandboxed(): boolean | null {
    if (this.#state.is === 'failed') return false;
    const contents = this.#options.page();
    return contents && this.isVerified(contents) && this.#state.is === 'verified' && this.#state.byKernel ? true : null;
  }

  /** Whether the page said that a program drives it. */
  isWebdriver(): boolean {
    return this.#isWebdriver;
  }

  #begin(is: 'waiting' | 'checking') {
    this.#cancelWait();
    // Whoever waits for the last verdict waits for this one instead.
    if (this.#state.is === 'verified') this.#decided = Promise.withResolvers();
    this.#state = { is };
  }

  #checkProcess(remainingMs: number) {
    const { page, osProcessId, processMetrics, platform = process.platform } = this.#options;
    const contents = page();
    if (!contents) return;
    const pid = osProcessId(contents);
    const found = processSandboxState(processMetrics(), pid);
    if (found === 'sandboxed') return this.#verify(pid, true);
    if (remainingMs > 0) {
      return this.#wait(PROCESS_CHECK_EVERY_MS, () => this.#checkProcess(remainingMs - PROCESS_CHECK_EVERY_MS));
    }
    if (found === 'unsandboxed') return this.#fail('os_process_unsandboxed');
    // These two always report it; elsewhere the bridge's word has to do.
    if (platform === 'darwin' || platform === 'win32') return this.#fail('os_process_unverifiable');
    this.#verify(pid, false);
  }

  #wait(ms: number, work: () => void) {
    this.#cancelWait();
    this.#cancelWait = this.#clock.after(ms, work);
  }

  #verify(pid: number, byKernel: boolean) {
    this.#state = { is: 'verified', pid, byKernel };
    this.#options.log.info('The main window runs in the sandbox.', { byKernel });
    this.#decided.resolve();
    this.#options.onVerified();
  }

  #fail(failure: SandboxFailure, report: Record<string, unknown> = {}) {
    this.#cancelWait();
    this.#state = { is: 'failed' };
    const processType = own(report, 'processType');
    this.#options.log.error(`The sandbox of the main window could not be verified (${failure}).`, {
      ...(typeof processType === 'string' && { processType: processType.slice(0, PROCESS_TYPE_CHARS) }),
    });
    this.#decided.resolve();
    this.#options.onFailed(failure);
  }
}
