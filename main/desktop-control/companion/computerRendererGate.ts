/** Lets a page of the window use this computer itself, but only while a session lasts that the person allowed for it. */

import type { Log } from '../../../shared/log.ts';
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

  async startSession(event: AskingEvent, purpose: string | undefined, start: () => { sessionId: string }) {
    const page = pageOf(event);
    if (page === -1) return refused(COMPUTER_SESSION_REQUIRED, 'No window.');
    if (this.#holdsSession(page)) return start();
    const told = cut(onOneLine(purpose ?? '').trim(), MAX_PURPOSE) || null;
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

  /** A text in place of the argument is what is wrong with it. */
  check(channel: GatedChannel, event: AskingEvent, args: unknown) {
    if (!this.#holdsSession(pageOf(event))) {
      this.#options.log.warn(`Refused ${channel}: no active, user-confirmed computer session for this window.`);
      return refused(COMPUTER_SESSION_REQUIRED, 'Start a confirmed computer session first.');
    }
    return typeof args === 'string' ? refused(COMPUTER_INVALID_ARGS, args) : null;
  }

  gated<Given, Answer>(channel: GatedChannel, handler: (args: Given) => Answer) {
    return (event: AskingEvent, args?: Given | string) => this.check(channel, event, args) ?? handler(args as Given);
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
