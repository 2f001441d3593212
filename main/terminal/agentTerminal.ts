/** What the assistant may do in a terminal: see its end, and write one line where the person works with it. */
import { homedir } from 'node:os';
import { type Clock, pause, steadyClock, systemClock } from '../../shared/clock.ts';
import { int } from '../../shared/reading/values.ts';
import type { TerminalExit } from '../../window-contract/terminal/localTerminalContracts.ts';
import { redactLogText } from '../shared/platform/redaction.ts';
import type { LocalTerminalHost } from './localTerminalHost.ts';
import { isLive, type TerminalSession } from './session.ts';
import { TAKEOVER_MARK } from './takeover.ts';
import { LocalTerminalHostError } from './terminalErrors.ts';
import { stripTerminalControl, utf8Tail } from './terminalText.ts';
import type { Turn } from './turn.ts';

export const TERMINAL_TAIL_LIMITS = Object.freeze({ maxTailBytes: 16 * 1024, defaultTailBytes: 4 * 1024 });
const SEND_TAIL_BYTES = 8 * 1024;
const SEND_KEPT_CHARS = 32 * 1024;
const LOOK_MS = 50;
const STARTS_WITHIN_MS = 5_000;
const MOMENT_MS = 1_500;

/** Why nothing is typed. Whoever asked looks again, or opens another terminal. */
const WAITS = {
  line: 'The person has a line on the prompt.',
  program: 'The person works with a program there.',
  busy: 'The last command has not ended, and somebody has typed since.',
} as const;

export interface LocalTerminalSessionSummary {
  sessionId: string;
  projectId: string;
  rootPath: string;
  startedAt: string;
  exited?: TerminalExit;
}
interface TailResult {
  text: string;
  bytesTotal: number;
  truncated: boolean;
  exited?: TerminalExit;
}
export interface SendResult {
  sessionId: string;
  outputTail: string;
  bytes: number;
  quiet: boolean;
  needsUserTakeover: boolean;
}

interface SendNow {
  wait: number;
  quiet: number;
  turn: Turn;
}

const ONE_LINE = /^[^\0-\x1f\x7f-\x9f]{1,2000}\n?$/;
const waitOf = int(0, 30_000);
const quietOf = int(200, 5_000);

export interface AgentTerminalOptions {
  host: Pick<
    LocalTerminalHost,
    'sessions' | 'writeTo' | 'tellHand' | 'isAnswered' | 'isKeptOut' | 'turnOf' | 'beginOwnLine' | 'letWait'
  >;
  home?: string;
  clock?: Clock;
}

export function createAgentTerminal({ host, home = homedir(), ...options }: AgentTerminalOptions) {
  const clock = steadyClock(options.clock ?? systemClock);
  const { sessions } = host;

  function found(sessionId: string, message = 'Unknown terminal.'): TerminalSession {
    const session = sessions.get(sessionId);
    if (!session) throw new LocalTerminalHostError('terminal_session_not_found', message);
    return session;
  }
  /** Secrets go first: what draws the text or hides credentials may cut one in two. */
  function shown({ takeover }: TerminalSession, output: string, isDrawn = true): string {
    const masked = takeover.mask(output);
    const text = isDrawn ? takeover.mask(stripTerminalControl(masked)) : masked;
    return takeover.mask(redactLogText(text, { homeDir: home }));
  }

  /** A new terminal takes its time until its shell waits. What runs for a moment only, such as before each prompt, is waited for. */
  async function waitForTurn(session: TerminalSession): Promise<Turn> {
    const isNew = !session.own && !session.typed;
    const until = clock.now() + (isNew ? STARTS_WITHIN_MS : MOMENT_MS);
    for (;;) {
      const turn = await host.turnOf(session);
      if (turn === 'free' || session.takeover.isLocked || !isLive(session) || clock.now() >= until) return turn;
      await pause(clock, LOOK_MS);
    }
  }

  async function sendNow(session: TerminalSession, line: string, { wait, quiet, turn }: SendNow): Promise<SendResult> {
    const { sessionId, takeover } = session;
    const ended = () => new LocalTerminalHostError('terminal_session_ended', 'Terminal ended.');
    if (!isLive(session)) throw ended();
    const result = { sessionId, outputTail: TAKEOVER_MARK, bytes: 0, quiet: false, needsUserTakeover: true };
    if (host.isKeptOut(session)) return result;
    if (turn !== 'free') {
      if (turn !== 'busy') host.letWait(session, turn);
      throw new LocalTerminalHostError('terminal_user_takeover_required', WAITS[turn]);
    }
    host.beginOwnLine(session);
    const start = clock.now();
    let [lastAt, collected] = [start, ''];
    const stop = session.onOutput.add((chunk, bytes) => {
      result.bytes += bytes;
      lastAt = clock.now();
      collected = (collected + chunk).slice(-SEND_KEPT_CHARS);
    });
    takeover.sending(true);
    host.tellHand(session);
    try {
      if (!host.writeTo(session, `${line}\r`)) throw ended();
      while (!session.exit && !takeover.isLocked) {
        const now = clock.now();
        if (now - lastAt >= quiet) {
          result.quiet = true;
          break;
        }
        const left = start + wait - now;
        if (left <= 0) break;
        await pause(clock, Math.min(LOOK_MS, left));
      }
    } finally {
      stop();
      takeover.sending(false);
      host.tellHand(session);
    }
    if (host.isKeptOut(session)) return result;
    const outputTail = utf8Tail(shown(session, collected), SEND_TAIL_BYTES).text;
    return { ...result, outputTail, needsUserTakeover: false };
  }

  return {
    listSessions: ({ projectId }: { projectId?: string } = {}): LocalTerminalSessionSummary[] =>
      [...sessions.values()]
        .filter(session => !projectId || session.projectId === projectId)
        .sort((a, b) => a.startedAt - b.startedAt)
        .map(({ sessionId, projectId, displayPath, startedAt, exit }) => ({
          sessionId,
          projectId,
          rootPath: displayPath,
          startedAt: new Date(startedAt).toISOString(),
          ...(exit && { exited: exit }),
        })),

    tail(sessionId: string, { tailBytes, stripAnsi }: { tailBytes?: number; stripAnsi?: boolean } = {}): TailResult {
      const session = found(sessionId, 'This terminal session no longer exists.');
      const asked = tailBytes ?? TERMINAL_TAIL_LIMITS.defaultTailBytes;
      if (!Number.isFinite(asked) || asked < 1) {
        throw new LocalTerminalHostError('terminal_invalid_input', 'tailBytes must be a positive number.');
      }
      const { buffer, bytesTotal, exit } = session;
      const text = host.isKeptOut(session) ? TAKEOVER_MARK : shown(session, buffer.text(), stripAnsi !== false);
      const tail = utf8Tail(text, Math.min(Math.floor(asked), TERMINAL_TAIL_LIMITS.maxTailBytes));
      const truncated = tail.cut || bytesTotal > buffer.byteLength;
      return { text: tail.text, bytesTotal, truncated, ...(exit && { exited: exit }) };
    },

    /** `isWanted` says whether who asked still waits for it. */
    async send(
      sessionId: string,
      input: string,
      { waitMs, quietMs, isWanted }: { waitMs: number; quietMs: number; isWanted?: () => boolean },
    ) {
      const session = found(sessionId);
      const [wait, quiet] = [waitOf(waitMs), quietOf(quietMs)];
      if (typeof input !== 'string' || !ONE_LINE.test(input) || wait === undefined || quiet === undefined) {
        throw new LocalTerminalHostError(
          'terminal_invalid_input',
          'One printable command and bounded wait are required.',
        );
      }
      const sent = session.sendChain.then(async () => {
        const turn = await waitForTurn(session);
        // The line before it may have taken its time, and who asks once more must not have run it twice.
        if (isWanted?.() === false) {
          throw new LocalTerminalHostError('terminal_host_unavailable', 'Nobody waits for the terminal any more.');
        }
        return sendNow(session, input.replace(/\n$/, ''), { wait, quiet, turn });
      });
      session.sendChain = sent.catch(() => {});
      return sent;
    },

    /** Lets the assistant in again, once the person has answered the program. Nothing is typed. */
    resumeTakeover(sessionId: string): { resumed: true } {
      const session = found(sessionId);
      const { takeover } = session;
      if (takeover.isLocked && !(host.isAnswered(session) && takeover.line.text === '')) {
        throw new LocalTerminalHostError(
          'terminal_user_takeover_required',
          'Complete authentication in the terminal before continuing.',
        );
      }
      takeover.release();
      host.tellHand(session);
      return { resumed: true };
    },
  };
}
