/** What `/terminal` plays: one command where the person works, and what became of it. */
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { hex } from '../proofs.ts';
import type { Runner } from '../runner.ts';

const AGAIN_AFTER_MS = 500;
const PERSON_TAKES_MS = 5 * 60_000;

export interface TerminalWish {
  projectId: string;
  command: string;
  chinese: boolean;
}

/** Says what came of it, in the words of a reply. */
export async function useTerminal(runner: Runner, { projectId, command, chinese }: TerminalWish): Promise<string> {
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
      const answer = await ask(kind, args);
      if (answer['code'] !== 'app_state_conflict' || Date.now() > until) return answer;
      await new Promise(resolve => setTimeout(resolve, AGAIN_AFTER_MS));
    }
  }

  // Where the person works already, if they do.
  const listed = await ask('terminal.list', { projectId });
  const sessions = isRecord(listed['result']) ? listed['result']['sessions'] : null;
  const open = Array.isArray(sessions) ? sessions.filter(isRecord).findLast(one => !one['exited']) : undefined;
  const sent = await insist('terminal.send', {
    explicitPanelRequest: true,
    projectId,
    input: command,
    waitMs: 20_000,
    quietMs: 800,
    ...(open && { sessionId: open['sessionId'] }),
  });
  const result = isRecord(sent['result']) ? sent['result'] : null;
  if (!result) {
    const why = String(sent['code'] ?? 'runner_failed');
    return say(`I could not use the terminal (\`${why}\`).`, `我没能使用终端（\`${why}\`）。`);
  }
  let text = String(result['outputTail'] ?? '');
  if (result['needsUserTakeover'] === true) {
    const sessionId = result['sessionId'];
    await insist('terminal.resume', { sessionId });
    const tail = await ask('terminal.tail', { sessionId, tailBytes: 2_000 });
    text = isRecord(tail['result']) ? String(tail['result']['text']) : '';
  }
  return `${say('The terminal says:', '终端显示：')}\n\n\`\`\`\n${text.trim()}\n\`\`\``;
}
