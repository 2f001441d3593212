/**
 * Decides alone when the microphone may be on. A click in the page proves nothing: each recording begins with something
 * that this process has seen itself, and has an end.
 */
import { randomBytes } from 'node:crypto';
import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord } from '../../shared/reading/read.ts';
import type {
  MicrophoneBeginResult,
  MicrophonePhase,
  MicrophoneRefusal,
} from '../../window-contract/requests/speech.ts';

export const MICROPHONE_CONSENT_STORE_KEY = 'microphoneConsent';
const MICROPHONE_CONSENT_VERSION = 1;
/** An older press of the shortcut starts nothing. */
export const TRUSTED_START_WINDOW_MS = 1_500;
export const ARM_TIMEOUT_MS = 10_000;
/** As much as Core takes. */
export const MAX_RECORDING_MS = 60_000;
export const OVERDUE_GRACE_MS = 5_000;

export type MicrophoneOsStatus = 'not-determined' | 'granted' | 'denied' | 'restricted' | 'unknown' | 'not-applicable';
export type ReleaseReason = 'ended' | 'arm_timeout' | 'overdue' | 'navigation' | 'renderer_gone' | 'window_closed';

export interface MicrophoneState {
  phase: MicrophonePhase;
  grantId: string | null;
  startedAt: number | null;
}
const IDLE: MicrophoneState = { phase: 'idle', grantId: null, startedAt: null };

export interface MicrophoneGateOptions {
  /** Picked in a menu of the system. */
  confirmStart(): Promise<boolean>;
  confirmFirstUse(): Promise<boolean>;
  store: { get(key: string): unknown; set(key: string, value: unknown): void };
  osStatus(): MicrophoneOsStatus;
  askOs(): Promise<boolean>;
  onState(state: MicrophoneState): void;
  /** Ends every capture of the page. */
  forceRelease(reason: ReleaseReason): void;
  randomId?: () => string;
  clock?: Clock;
  log: Pick<Log, 'info' | 'warn'>;
}

export function isVoiceShortcut(input: Electron.Input, platform: NodeJS.Platform): boolean {
  const { type, code, key, shift, alt, control, meta, isAutoRepeat } = input;
  const isDown = type === 'keyDown' || (type as string) === 'rawKeyDown';
  const isKey = code === 'Period' || key === '.' || key === '>';
  const [held, other] = platform === 'darwin' ? [meta, control] : [control, meta];
  return isDown && !isAutoRepeat && isKey && shift && !alt && held && !other;
}

export class MicrophoneGate {
  readonly #options: MicrophoneGateOptions;
  readonly #clock: Clock;
  #state = IDLE;
  #pressedAt: number | null = null;
  #isStarting = false;
  /** Counts what ended a start, such as a page that loads anew. */
  #resets = 0;
  #cancelTimer: Cancel = () => {};

  constructor(options: MicrophoneGateOptions) {
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
  }

  snapshot = (): MicrophoneState => ({ ...this.#state });

  noteShortcut(): void {
    this.#pressedAt = this.#clock.now();
  }

  async begin(): Promise<MicrophoneBeginResult> {
    if (this.#state.phase !== 'idle' || this.#isStarting) return { ok: false, code: 'speech_recording_busy' };
    const since = this.#pressedAt === null ? -1 : this.#clock.now() - this.#pressedAt;
    // One press starts one recording, whatever comes of it.
    this.#pressedAt = null;
    this.#isStarting = true;
    const resets = this.#resets;
    try {
      const refused = await this.#refusal(since >= 0 && since <= TRUSTED_START_WINDOW_MS);
      // Who asked is gone: its answer must not open the microphone for the next page.
      if (resets !== this.#resets) return { ok: false, code: 'speech_start_cancelled' };
      if (refused === 'speech_os_permission_denied') return { ok: false, code: refused, canOpenSettings: true };
      if (refused) return { ok: false, code: refused };
      return this.#arm();
    } finally {
      this.#isStarting = false;
    }
  }

  async #refusal(isShortcutFresh: boolean): Promise<MicrophoneRefusal | null> {
    const { confirmFirstUse, confirmStart, store, log } = this.#options;
    const isYes = (question: () => Promise<boolean>) => question().catch(() => false);
    if (!this.#hasConsent()) {
      if (!(await isYes(confirmFirstUse))) return 'speech_consent_declined';
      const grantedAt = new Date(this.#clock.now()).toISOString();
      store.set(MICROPHONE_CONSENT_STORE_KEY, { version: MICROPHONE_CONSENT_VERSION, grantedAt });
    } else if (!isShortcutFresh && !(await isYes(confirmStart))) {
      log.info('Microphone start not confirmed in the native control (speech_start_cancelled).');
      return 'speech_start_cancelled';
    }
    const status = this.#osStatus();
    const isDenied = status === 'denied' || status === 'restricted';
    const isAllowed = !isDenied && (status !== 'not-determined' || (await isYes(this.#options.askOs)));
    return isAllowed ? null : 'speech_os_permission_denied';
  }

  #hasConsent(): boolean {
    try {
      const held = this.#options.store.get(MICROPHONE_CONSENT_STORE_KEY);
      return isRecord(held) && held['version'] === MICROPHONE_CONSENT_VERSION && typeof held['grantedAt'] === 'string';
    } catch {
      return false;
    }
  }

  #osStatus(): MicrophoneOsStatus {
    try {
      return this.#options.osStatus();
    } catch {
      return 'unknown';
    }
  }

  #arm(): MicrophoneBeginResult {
    const { randomId = () => randomBytes(16).toString('hex'), log } = this.#options;
    const grantId = `mic_${randomId()}`;
    this.#become({ phase: 'armed', grantId, startedAt: null });
    this.#after(ARM_TIMEOUT_MS, { phase: 'armed', grantId }, () => this.#release('arm_timeout'));
    log.info('Microphone armed for one recording.');
    return { ok: true, grantId, maxMs: MAX_RECORDING_MS };
  }

  #after(ms: number, only: { phase: MicrophonePhase; grantId: string }, work: () => void) {
    this.#cancelTimer();
    this.#cancelTimer = this.#clock.after(ms, () => {
      if (this.#state.phase === only.phase && this.#state.grantId === only.grantId) work();
    });
  }

  end(grantId: unknown): { ok: boolean } {
    if (this.#state.grantId === null || grantId !== this.#state.grantId) return { ok: false };
    this.#release('ended');
    return { ok: true };
  }

  reset(reason: ReleaseReason): void {
    this.#resets++;
    this.#pressedAt = null;
    if (this.#state.phase !== 'idle') this.#release(reason);
  }

  allowMediaRequest(asked: { trustedSource: boolean; isMainFrame?: boolean; mediaTypes?: readonly string[] }): boolean {
    const { trustedSource, isMainFrame = true, mediaTypes = [] } = asked;
    const isSound = mediaTypes.length > 0 && mediaTypes.every(type => type === 'audio');
    const { phase, grantId } = this.#state;
    if (!trustedSource || !isMainFrame || !isSound || phase !== 'armed' || !grantId) return false;
    this.#become({ phase: 'recording', grantId, startedAt: this.#clock.now() });
    this.#after(MAX_RECORDING_MS + OVERDUE_GRACE_MS, { phase: 'recording', grantId }, () => this.#overdue());
    return true;
  }

  #overdue() {
    const { log, forceRelease } = this.#options;
    log.warn('Microphone recording overran its maximum; reloading the app window to end the capture.');
    this.#release('overdue');
    try {
      forceRelease('overdue');
    } catch {
      // The window has gone, and the capture with it.
    }
  }

  allowMediaCheck({ trustedSource, mediaType }: { trustedSource: boolean; mediaType?: string | undefined }): boolean {
    return trustedSource && (mediaType === undefined || mediaType === 'audio') && this.#state.phase !== 'idle';
  }

  #release(reason: ReleaseReason) {
    this.#cancelTimer();
    this.#options.log.info(`Microphone released (${reason}).`);
    this.#become(IDLE);
  }

  #become(state: MicrophoneState) {
    this.#state = state;
    try {
      this.#options.onState({ ...state });
    } catch {
      // Who shows it decides nothing.
    }
  }
}
