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

export const TERMINAL_TAIL_LIMITS = Object.freeze({ maxTailBytes: 16 * 1024, defaultTailBytes: 4 * 1024 });
const SEND_TAIL_BYTES = 8 * 1024;
const SEND_KEPT_CHARS = 32 * 1024;
const LOOK_MS = 50;
const STARTS_WITHIN_MS = 5_000;
/** What runs for a moment only, such as before each prompt, is nothing that somebody works with. */
const MOMENT_MS = 500;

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

const ONE_LINE = /^[^\0-\x1f\x7f-\x9f]{1,2000}\n?$/;
const waitOf = int(0, 30_000);
const quietOf = int(200, 5_000);

export interface AgentTerminalOptions {
  host: Pick<LocalTerminalHost, 'sessions' | 'writeTo' | 'tellHand' | 'asksForSecret' | 'hasProgram' | 'letWait'>;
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

  /**
   * Until its shell shows anything, a new terminal only echoes what is written there: that would be all there is to tell of
   * the command, which still waits to be run. Gives what is left of the time to wait.
   */
  async function waitForShell(session: TerminalSession, wait: number): Promise<number> {
    const start = clock.now();
    const passed = () => clock.now() - start;
    while (isLive(session) && session.bytesTotal === 0 && passed() < Math.min(wait, STARTS_WITHIN_MS)) {
      await pause(clock, LOOK_MS);
    }
    return Math.max(0, wait - passed());
  }

  /** The person works with a program: what is written there would go into their text. */
  async function isPersonInProgram(session: TerminalSession): Promise<boolean> {
    const until = clock.now() + MOMENT_MS;
    while (session.commandOf === 'person' && (await host.hasProgram(session))) {
      if (clock.now() >= until) return true;
      await pause(clock, LOOK_MS);
    }
    return false;
  }

  async function sendNow(session: TerminalSession, line: string, wait: number, quiet: number): Promise<SendResult> {
    const { sessionId, takeover } = session;
    const ended = () => new LocalTerminalHostError('terminal_session_ended', 'Terminal ended.');
    const isInProgram = !takeover.isLocked && (await isPersonInProgram(session));
    if (!isLive(session)) throw ended();
    const result = { sessionId, outputTail: TAKEOVER_MARK, bytes: 0, quiet: false, needsUserTakeover: true };
    if (takeover.isLocked) return result;
    const refused = (message: string) => new LocalTerminalHostError('terminal_user_takeover_required', message);
    if (isInProgram) {
      host.letWait(session, 'program');
      throw refused('The person works with a program there.');
    }
    if (takeover.hasOpenLine) {
      // Its Return would run what the person has only begun to write.
      host.letWait(session, 'line');
      throw refused('The person has a line on the prompt.');
    }
    session.waitsFor = null;
    session.commandOf = 'assistant';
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
    // What begins there next is nothing of the assistant's.
    if (!(await host.hasProgram(session))) session.commandOf = null;
    if (takeover.isLocked) return result;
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
      const { buffer, bytesTotal, takeover, exit } = session;
      const text = takeover.isLocked ? TAKEOVER_MARK : shown(session, buffer.text(), stripAnsi !== false);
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
        const left = await waitForShell(session, wait);
        // The line before it may have taken its time, and who asks once more must not have run it twice.
        if (isWanted?.() === false) {
          throw new LocalTerminalHostError('terminal_host_unavailable', 'Nobody waits for the terminal any more.');
        }
        return sendNow(session, input.replace(/\n$/, ''), left, quiet);
      });
      session.sendChain = sent.catch(() => {});
      return sent;
    },

    /** Lets the assistant in again, once the person has answered the program. Nothing is typed. */
    resumeTakeover(sessionId: string): { resumed: true } {
      const session = found(sessionId);
      const { takeover, bytesTotal } = session;
      if (takeover.isLocked && !takeover.isAnswered(bytesTotal, host.asksForSecret(session))) {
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
