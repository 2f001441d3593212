/**
 * Acts on this computer's desktop through the companion. Where there is none it says so: no permission is reported
 * that nobody checked, and no input that nobody delivered.
 */
import { randomUUID } from 'node:crypto';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import {
  type AxActionResult,
  axActionResult,
  type FrontmostApp,
  frontmostAppOf,
  type InputActivity,
  type InputSource,
  inputActivityOf,
  inputSourceOf,
  recordOf,
} from './answers.ts';
import { helperMethod } from './helperMethods.ts';
import type { NativeComputerHelper } from './nativeComputerHelper.ts';

export const COMPUTER_EVENT_CHANNEL = 'computer:event';
export const HEARTBEAT_INTERVAL_MS = 5000;
const INFO_TIMEOUT_MS = 6000;
const ACTIVITY_TIMEOUT_MS = 1000;
const CAPTURE_TIMEOUT_MS = 15_000;
const SHORT_TIMEOUT_MS = 5000;
/** A busy computer may answer late, and what it answers hides the person's secrets. */
const WALK_MARGIN_MS = 10_000;
/** The companion types about twenty characters a second. */
const TYPING_TIMEOUT_MS = (text: string) => 10_000 + 100 * text.length;
const MAX_TYPED_LABEL = 18;

export type PermissionKind = 'screen-recording' | 'accessibility' | 'input-monitoring';
export type ComputerPermissions = Record<PermissionKind, string>;

export interface ComputerAvailability {
  available: true;
  mode: 'native' | 'mock';
  platform: string;
  helperPath?: string;
}

/** A page of the window, as far as its session needs it. */
export interface SessionPage {
  isDestroyed(): boolean;
  send(channel: string, event: JsonRecord): void;
}

interface Session {
  snapshot: {
    sessionId: string;
    state: 'active' | 'stopped';
    startedAt: number;
    stoppedAt: number | null;
    purpose: string | null;
  };
  page: SessionPage;
  heartbeat: NodeJS.Timeout;
}

export interface ClickArgs {
  x: number;
  y: number;
  button?: string;
  clickCount?: number;
}
export interface KeyArgs {
  key?: string;
  keyCode?: number;
  modifiers?: readonly string[];
}
export interface ScrollArgs {
  x: number;
  y: number;
  deltaX: number;
  deltaY: number;
}
export type AxTreeOptions = { maxElements: number; maxDepth: number; timeBudgetMs: number };

type Helper = Pick<NativeComputerHelper, 'isAvailable' | 'start' | 'stop' | 'call' | 'getBinaryPath' | 'on'>;

export interface ComputerServiceOptions {
  platform: string;
  createHelper(): Helper;
  /** In points. */
  primaryDisplaySize(): { width: number; height: number };
}

function complain(...words: unknown[]): void {
  console.error('[computer-service]', ...words);
}

export class ComputerService {
  readonly #options: ComputerServiceOptions;
  readonly #sessions = new Map<string, Session>();
  #helper: Helper | null = null;
  #features: ReadonlySet<string> = new Set();
  #isDisposed = false;

  constructor(options: ComputerServiceOptions) {
    this.#options = options;
  }

  async initialize(): Promise<void> {
    if (this.#options.platform !== 'darwin') return;
    const helper = this.#options.createHelper();
    if (!helper.isAvailable()) return;
    let hasEnded = false;
    helper.on('exit', () => {
      hasEnded = true;
      if (this.#helper === helper) this.#letGo();
    });
    const isUp = await helper.start();
    if (this.#isDisposed) return helper.stop();
    if (!isUp || hasEnded) return;
    this.#helper = helper;
    const info = await helper.call('info', undefined, INFO_TIMEOUT_MS).catch(() => null);
    const { capabilities } = recordOf(info);
    if (this.#helper !== helper || !Array.isArray(capabilities)) return;
    this.#features = new Set(capabilities.filter(feature => typeof feature === 'string'));
  }

  #letGo() {
    this.#helper = null;
    this.#features = new Set();
  }

  getAvailability(): ComputerAvailability {
    const { platform } = this.#options;
    const helperPath = this.#helper?.getBinaryPath();
    const mode = this.#helper ? 'native' : 'mock';
    return { available: true, mode, platform, ...(helperPath && { helperPath }) };
  }

  supports = (feature: string | undefined): boolean => feature !== undefined && this.#features.has(feature);

  async getPermissions(): Promise<ComputerPermissions> {
    const answer = recordOf(await this.#permissionCall('get-permissions'));
    const state = (name: string) => (typeof answer[name] === 'string' ? answer[name] : 'not-determined');
    return {
      'screen-recording': state('screen-capture'),
      accessibility: state('accessibility'),
      'input-monitoring': state('accessibility'),
    };
  }

  async requestPermission(kind: PermissionKind): Promise<{ kind: PermissionKind; state: string }> {
    const asked = { kind: kind === 'screen-recording' ? 'screen-capture' : kind };
    const { state } = recordOf(await this.#permissionCall('request-permission', asked));
    return { kind, state: typeof state === 'string' ? state : 'not-determined' };
  }

  async #permissionCall(method: string, params?: JsonRecord): Promise<unknown> {
    try {
      return await this.#helper?.call(method, params);
    } catch (error) {
      complain(`${method} native failed:`, error);
      return null;
    }
  }

  /** There is one at a time. Who asks while it lasts gets its id, whoever began it. */
  startSession(page: SessionPage, { purpose = null }: { purpose?: string | null } = {}): { sessionId: string } {
    for (const { snapshot } of this.#sessions.values()) {
      if (snapshot.state === 'active') return { sessionId: snapshot.sessionId };
    }
    const sessionId = `computer-${randomUUID()}`;
    const startedAt = Date.now();
    let sequence = 0;
    const heartbeat = setInterval(() => {
      if (page.isDestroyed()) this.stopSession(sessionId, 'service');
      else page.send(COMPUTER_EVENT_CHANNEL, { kind: 'heartbeat', sessionId, at: Date.now(), sequence: ++sequence });
    }, HEARTBEAT_INTERVAL_MS);
    heartbeat.unref();
    const snapshot: Session['snapshot'] = { sessionId, state: 'active', startedAt, stoppedAt: null, purpose };
    this.#sessions.set(sessionId, { snapshot, page, heartbeat });
    tell(page, { kind: 'session-started', sessionId, at: startedAt, purpose });
    return { sessionId };
  }

  isSessionActive = (sessionId: string): boolean => this.#sessions.get(sessionId)?.snapshot.state === 'active';

  stopSession(sessionId: string, reason: 'user' | 'service' = 'user'): boolean {
    const session = this.#sessions.get(sessionId);
    if (!session) return false;
    if (session.snapshot.state === 'stopped') return true;
    clearInterval(session.heartbeat);
    const at = Date.now();
    session.snapshot = { ...session.snapshot, state: 'stopped', stoppedAt: at };
    tell(session.page, { kind: 'session-stopped', sessionId, at, reason });
    return true;
  }

  /** When the person last touched mouse and keyboard, anywhere; null where nobody can tell. */
  async inputActivity(): Promise<InputActivity | null> {
    if (!this.#helper || !this.supports('input-activity')) return null;
    return inputActivityOf(await this.#helper.call('input-activity', {}, ACTIVITY_TIMEOUT_MS));
  }

  async frontmostApp(): Promise<FrontmostApp> {
    const helper = this.#native('frontmostApp', 'frontmost-app', 'report the frontmost app');
    return frontmostAppOf(await helper.call('frontmost-app'));
  }

  async captureWindow({ bundleId, pid }: { bundleId?: string | null; pid?: number | null }): Promise<unknown> {
    const helper = this.#native('captureWindow', 'capture-window', 'capture windows');
    const target = { ...(bundleId && { bundleId }), ...(typeof pid === 'number' && pid > 0 && { pid }) };
    return helper.call('capture-window', target, CAPTURE_TIMEOUT_MS);
  }

  async click({ x, y, button = 'left', clickCount = 1 }: ClickArgs): Promise<boolean> {
    const count = Math.min(3, Math.max(1, Math.round(clickCount)));
    const helper = this.#native('click', count > 1 ? 'click-count' : null, 'multi-click', 'does not support');
    const answer = await helper.call('click', { x, y, button, ...(count > 1 && { clickCount: count }) });
    return this.#delivered(answer, 'click', { x, y, label: button });
  }

  async typeText({ text }: { text: string }): Promise<boolean> {
    const answer = await this.#native('typeText').call('type-text', { text }, TYPING_TIMEOUT_MS(text));
    const label = text.length <= MAX_TYPED_LABEL ? text : `${text.slice(0, MAX_TYPED_LABEL)}…`;
    return this.#delivered(answer, 'type', { label });
  }

  /** Under an input method typed letters would only begin a composition. */
  async ensureAsciiInput(): Promise<InputSource> {
    const helper = this.#native('ensureAsciiInput', 'input-source', 'switch input sources');
    return inputSourceOf(await helper.call('ensure-ascii-input', undefined, SHORT_TIMEOUT_MS));
  }

  async selectInputSource(id: string): Promise<boolean> {
    const answer = await this.#native('selectInputSource').call('select-input-source', { id }, SHORT_TIMEOUT_MS);
    return answer === true || recordOf(answer)['ok'] === true;
  }

  async pressKey({ key, keyCode, modifiers = [] }: KeyArgs): Promise<boolean> {
    const held = Array.isArray(modifiers) ? [...modifiers] : [];
    const feature = held.length > 0 ? 'press-key-modifiers' : null;
    const answer = await this.#native('pressKey', feature, 'key chords', 'does not support').call('press-key', {
      ...(typeof key === 'string' && { key }),
      ...(typeof keyCode === 'number' && { keyCode }),
      ...(held.length > 0 && { modifiers: held }),
    });
    const label = typeof key === 'string' ? key : keyCode === undefined ? 'key' : `Key ${keyCode}`;
    return this.#delivered(answer, 'key', { label });
  }

  async scroll({ x, y, deltaX, deltaY }: ScrollArgs): Promise<boolean> {
    const answer = await this.#native('scroll').call('scroll', { x, y, deltaX, deltaY });
    return this.#delivered(answer, 'scroll', { x, y, label: deltaY < 0 ? 'scroll up' : 'scroll down' });
  }

  async axTree(options: AxTreeOptions): Promise<unknown> {
    return this.#native('axTree').call('ax-tree', options, options.timeBudgetMs + WALK_MARGIN_MS);
  }

  async axPress(ref: string): Promise<AxActionResult> {
    return axActionResult(await this.#native('axPress').call('ax-press', { ref }, SHORT_TIMEOUT_MS));
  }

  async axSetValue(ref: string, text: string): Promise<AxActionResult> {
    const helper = this.#native('axSetValue', 'ax-elements', 'act on accessibility elements');
    return axActionResult(await helper.call('ax-set-value', { ref, text }, SHORT_TIMEOUT_MS));
  }

  async axFocused(at: { x?: number; y?: number }): Promise<unknown> {
    return this.#native('axFocused').call('ax-focused', { ...at }, SHORT_TIMEOUT_MS);
  }

  /** All on the screen, of every app: for what has to be hidden in pictures. */
  async listWindows(): Promise<unknown[] | null> {
    const answer = await this.#native('listWindows').call('list-windows');
    const windows = Array.isArray(answer) ? answer : recordOf(answer)['windows'];
    return Array.isArray(windows) ? windows : null;
  }

  /** Windows, waits, drags, menus and file dialogs. */
  async desktopHelper(method: string, params: JsonRecord = {}): Promise<unknown> {
    const known = helperMethod(method);
    const helper = this.#native('desktopHelper', known?.feature ?? 'none of them', method);
    return helper.call(method, params, known!.timeoutMs);
  }

  disposeAll(): void {
    this.#isDisposed = true;
    for (const sessionId of this.#sessions.keys()) this.stopSession(sessionId, 'service');
    const helper = this.#helper;
    this.#letGo();
    helper?.stop();
  }

  /** The running companion, if it can do this. Nothing was sent when it throws. */
  #native(operation: string, feature: string | null = null, ability = '', cannot = 'cannot'): Helper {
    if (!this.#helper) throw new Error(`computer.${operation}: the native helper is not running`);
    if (feature !== null && !this.supports(feature)) {
      throw new Error(`computer.${operation}: the native helper ${cannot} ${ability}`);
    }
    return this.#helper;
  }

  /** Shows where the agent acted, once the input has arrived. */
  #delivered(answer: unknown, action: string, { x, y, label }: { x?: number; y?: number; label: string }): boolean {
    if (recordOf(answer)['ok'] !== true) return false;
    const { width, height } = this.#options.primaryDisplaySize();
    for (const { snapshot, page } of this.#sessions.values()) {
      if (snapshot.state !== 'active') continue;
      tell(page, {
        kind: 'agent-pointer',
        sessionId: snapshot.sessionId,
        at: Date.now(),
        action,
        screenWidth: Math.max(1, width),
        screenHeight: Math.max(1, height),
        ...(typeof x === 'number' && { x }),
        ...(typeof y === 'number' && { y }),
        ...(label !== '' && { label }),
      });
    }
    return true;
  }
}

function tell(page: SessionPage, event: JsonRecord): void {
  if (!page.isDestroyed()) page.send(COMPUTER_EVENT_CHANNEL, event);
}
