/** What `/terminal` plays: a command where the person works, and what became of it. Or several, while they work there too. */
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { hex } from '../proofs.ts';
import type { Runner } from '../runner.ts';

const AGAIN_AFTER_MS = 500;
const PERSON_TAKES_MS = 5 * 60_000;

const TOGETHER = /^(?:together|一起)$/i;
/** Each comes after a pause, in which the person may begin anything: a line, a program that waits, a text. */
const SHARED: readonly (string | { to: string; answer: string })[] = [
  // They may type ahead.
  'sleep 6',
  'date',
  'date',
  `printf 'Go on? '; read -r go; echo "Somebody said: $go"`,
  { to: 'Go on?', answer: 'yes, please' },
  // It asks while they do.
  `sleep 2; printf 'Delete 40 files? [y/N] '; read -r sure; echo "Somebody said: $sure"`,
  { to: '[y/N]', answer: 'n' },
  'date',
  `printf 'Password: '; stty -echo; read -r secret; stty echo; echo`,
  ...Array<string>(6).fill('date'),
];
const SHARED_PAUSE_MS = 3_000;

export interface TerminalWish {
  projectId: string;
  command: string;
  chinese: boolean;
  /** Whether the person has not stopped it. */
  isWanted(): Promise<boolean>;
}

/** Says what came of it, in the words of a reply. */
export async function useTerminal(
  runner: Runner,
  { projectId, command, chinese, isWanted }: TerminalWish,
): Promise<string> {
  const say = (en: string, zh: string) => (chinese ? zh : en);
  async function ask(kind: string, args: JsonRecord): Promise<JsonRecord> {
    const request = { requestId: `terminal_request_${hex(16)}`, kind, args };
    const answer = await runner.ask('host.request', request, PERSON_TAKES_MS);
    return isRecord(answer) ? answer : {};
  }
  /** The person may be in the middle of a line, or still typing a password. */
  async function insist(kind: string, args: JsonRecord): Promise<JsonRecord> {
    const until = Date.now() + PERSON_TAKES_MS;
    for (;;) {
      if (!(await isWanted())) return { code: 'stopped' };
      const answer = await ask(kind, args);
      if (answer['code'] !== 'app_state_conflict' || Date.now() > until) return answer;
      await new Promise(resolve => setTimeout(resolve, AGAIN_AFTER_MS));
    }
  }

  // Where the person works already, if they do.
  const listed = await ask('terminal.list', { projectId });
  const sessions = isRecord(listed['result']) ? listed['result']['sessions'] : null;
  const open = Array.isArray(sessions) ? sessions.filter(isRecord).findLast(one => !one['exited']) : undefined;
  let sessionId = open?.['sessionId'];
  async function type(input: string): Promise<string | { refused: string }> {
    const sent = await insist('terminal.send', {
      explicitPanelRequest: true,
      projectId,
      input,
      waitMs: 20_000,
      quietMs: 800,
      ...(sessionId !== undefined && { sessionId }),
    });
    const result = isRecord(sent['result']) ? sent['result'] : null;
    if (!result) return { refused: String(sent['code'] ?? 'runner_failed') };
    sessionId = result['sessionId'];
    if (result['needsUserTakeover'] !== true) return String(result['outputTail'] ?? '');
    await insist('terminal.resume', { sessionId });
    // Nothing was typed: the person had to answer a question of their own first.
    return result['bytes'] === 0 ? type(input) : tail(2_000);
  }
  async function tail(tailBytes: number): Promise<string> {
    const { result } = await ask('terminal.tail', { sessionId, tailBytes });
    return isRecord(result) ? String(result['text']) : '';
  }

  const isTogether = TOGETHER.test(command);
  let text = '';
  for (const [at, next] of (isTogether ? SHARED : [command]).entries()) {
    if (at > 0) await new Promise(resolve => setTimeout(resolve, SHARED_PAUSE_MS));
    const input = typeof next === 'string' ? next : next.answer;
    // The person may have answered it.
    if (typeof next !== 'string' && !(await tail(500)).trimEnd().endsWith(next.to)) continue;
    const typed = await type(input);
    if (typeof typed !== 'string') {
      const why = typed.refused;
      return say(`I could not use the terminal (\`${why}\`).`, `我没能使用终端（\`${why}\`）。`);
    }
    text = typed;
  }
  if (isTogether) text = await tail(8_000);
  return `${say('The terminal says:', '终端显示：')}\n\n\`\`\`\n${text.trim()}\n\`\`\``;
}
