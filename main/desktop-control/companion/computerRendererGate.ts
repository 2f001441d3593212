/** Lets a page of the window use this computer itself, but only while a session lasts that the person allowed for it. */

import type { Log } from '../../../shared/log.ts';
import { type JsonRecord, own } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import type { NativeConfirmOutcome } from '../../shared/native/personAsked.ts';
import { warningBox } from '../../shared/native/personAsked.ts';

export const COMPUTER_SESSION_REQUIRED = 'computer_session_required';
export const COMPUTER_INVALID_ARGS = 'computer_invalid_args';
export const COMPUTER_RENDERER_GATED_CHANNELS = Object.freeze([
  'computer:click',
  'computer:type-text',
  'computer:press-key',
  'computer:scroll',
  'computer:focus-app',
  'computer:focus-window',
  'computer:capture-frame',
  'computer:list-applications',
  'computer:list-windows',
] as const);
export type GatedChannel = (typeof COMPUTER_RENDERER_GATED_CHANNELS)[number];

const MAX_PURPOSE = 200;
const MAX_ID = 2_147_483_647;
const MODIFIERS = new Set(['command', 'cmd', 'shift', 'option', 'alt', 'control', 'ctrl', 'fn']);

const finite = (value: unknown, limit = 100_000) =>
  typeof value === 'number' && Number.isFinite(value) && Math.abs(value) <= limit;
const whole = (value: unknown, from: number, to: number) =>
  Number.isInteger(value) && (value as number) >= from && (value as number) <= to;
const textOf = (value: unknown, most: number) => typeof value === 'string' && value.length >= 1 && value.length <= most;

type Check = [isFine: (args: JsonRecord) => boolean, problem: string];
/** A field that is there is tested, null included. */
const where =
  (key: string, isFine: (value: unknown) => boolean) =>
  (args: JsonRecord): boolean =>
    own(args, key) === undefined || isFine(own(args, key));
const has = (args: JsonRecord, ...keys: string[]) => keys.some(key => own(args, key) !== undefined);

const CHECKS: Partial<Record<GatedChannel, Check[]>> = {
  'computer:click': [
    [({ x, y }) => finite(x) && finite(y), 'x / y must be finite numbers'],
    [where('button', value => ['left', 'right', 'middle'].includes(String(value))), 'unknown button'],
    [where('clickCount', value => whole(value, 1, 3)), 'clickCount must be 1–3'],
  ],
  'computer:type-text': [[({ text }) => textOf(text, 4000), 'text must be 1–4000 characters']],
  'computer:press-key': [
    [where('key', value => textOf(value, 32)), 'key must be 1–32 characters'],
    [where('keyCode', value => whole(value, 0, 511)), 'keyCode must be 0–511'],
    [args => has(args, 'key', 'keyCode'), 'key or keyCode required'],
    [
      where(
        'modifiers',
        value => Array.isArray(value) && value.length <= 4 && value.every(one => MODIFIERS.has(String(one))),
      ),
      'unknown modifiers',
    ],
  ],
  'computer:scroll': [
    [
      ({ x, y, deltaX, deltaY }) => finite(x) && finite(y) && finite(deltaX, 10_000) && finite(deltaY, 10_000),
      'x / y / deltaX / deltaY must be finite numbers',
    ],
  ],
  'computer:focus-app': [
    [where('pid', value => whole(value, 1, MAX_ID)), 'pid must be a positive integer'],
    [
      where('bundleId', value => typeof value === 'string' && /^[A-Za-z0-9.-]{1,255}$/.test(value)),
      'bundleId must be a reverse-DNS identifier',
    ],
    [args => has(args, 'pid', 'bundleId'), 'pid or bundleId required'],
  ],
  'computer:focus-window': [[({ windowId }) => whole(windowId, 0, MAX_ID), 'windowId must be a non-negative integer']],
};
/** What is said of something that is no record at all. */
const NO_RECORD: Partial<Record<GatedChannel, string>> = {
  'computer:press-key': 'key or keyCode required',
  'computer:focus-app': 'pid or bundleId required',
};

export function computerArgsProblem(channel: GatedChannel, args: unknown): string | null {
  const checks = CHECKS[channel];
  if (!checks) return null;
  if (typeof args !== 'object' || args === null) return NO_RECORD[channel] ?? checks[0]![1];
  return checks.find(([isFine]) => !isFine(args as JsonRecord))?.[1] ?? null;
}

export interface RendererGateOptions {
  sessionActive(sessionId: string): boolean;
  confirmSession(prompt: { purpose: string | null }): Promise<NativeConfirmOutcome>;
  log: Pick<Log, 'info' | 'warn'>;
}
interface AskingEvent {
  sender?: { id?: unknown };
}

const refused = (code: string, error: string): Refusal & { ok: false } => ({ ok: false, success: false, code, error });
const pageOf = ({ sender }: AskingEvent) => (Number.isInteger(sender?.id) ? (sender!.id as number) : -1);

export class ComputerRendererGate {
  readonly #options: RendererGateOptions;
  /** Session, and the page for which the person allowed it. */
  readonly #confirmed = new Map<string, number>();
  /** Another number: somebody else is signed in, or nobody. */
  #person = 0;

  constructor(options: RendererGateOptions) {
    this.#options = options;
  }

  /** Those that ended are forgotten on the way. */
  #holdsSession(page: number): boolean {
    for (const sessionId of [...this.#confirmed.keys()]) {
      if (!this.#options.sessionActive(sessionId)) this.#confirmed.delete(sessionId);
    }
    return [...this.#confirmed.values()].includes(page);
  }

  async startSession(event: AskingEvent, purpose: unknown, start: () => { sessionId: string }) {
    const page = pageOf(event);
    if (page === -1) return refused(COMPUTER_SESSION_REQUIRED, 'No window.');
    if (this.#holdsSession(page)) return start();
    const told = typeof purpose === 'string' ? cut(onOneLine(purpose).trim(), MAX_PURPOSE) || null : null;
    const by = this.#person;
    const answer = await this.#options.confirmSession({ purpose: told }).catch(() => 'unavailable');
    if (answer === 'cancelled' || by !== this.#person) return refused('computer_session_cancelled', 'Cancelled.');
    if (answer !== 'confirmed') {
      return refused('computer_session_unavailable', 'Controlling this computer needs the system confirmation.');
    }
    const session = start();
    this.#confirmed.set(session.sessionId, page);
    this.#options.log.info('computer session confirmed by the user');
    return session;
  }

  stopped(sessionId: string): void {
    this.#confirmed.delete(sessionId);
  }

  /** What one person allowed the window isn't allowed in the next one's session. Gives the sessions that end with that. */
  personLeft(): string[] {
    this.#person++;
    const ended = [...this.#confirmed.keys()];
    this.#confirmed.clear();
    return ended;
  }

  check(channel: GatedChannel, event: AskingEvent, args: unknown) {
    if (!this.#holdsSession(pageOf(event))) {
      this.#options.log.warn(`Refused ${channel}: no active, user-confirmed computer session for this window.`);
      return refused(COMPUTER_SESSION_REQUIRED, 'Start a confirmed computer session first.');
    }
    const problem = computerArgsProblem(channel, args);
    return problem === null ? null : refused(COMPUTER_INVALID_ARGS, problem);
  }

  gated<Given, Answer>(channel: GatedChannel, handler: (args: Given) => Answer) {
    return (event: AskingEvent, args?: unknown) => this.check(channel, event, args) ?? handler(args as Given);
  }
}

export function computerSessionDialogOptions({ purpose }: { purpose: string | null }, locale = 'en') {
  const isChinese = /^zh/i.test(locale);
  const words = isChinese
    ? {
        title: 'VeskBrell 控制这台电脑',
        message: '允许 VeskBrell 界面控制鼠标、键盘并读取屏幕？',
        buttons: ['取消', '允许本次控制'],
        purpose: '用途',
        note: '允许后，界面可以在任意应用中点击、输入、按键、切换窗口并截取屏幕，直到这次控制结束或你退出 VeskBrell。',
      }
    : {
        title: 'VeskBrell: control this computer',
        message: 'Allow the VeskBrell window to control the mouse and keyboard and read the screen?',
        buttons: ['Cancel', 'Allow this session'],
        purpose: 'Purpose',
        note: 'Once allowed, the window can click, type, press keys, switch windows and capture the screen in any app until this session ends or you quit VeskBrell.',
      };
  const { title, message, buttons, note } = words;
  const detail = [...(purpose ? [`${words.purpose}: ${purpose}`] : []), note].join('\n\n');
  return warningBox({ title, message, detail, buttons });
}
