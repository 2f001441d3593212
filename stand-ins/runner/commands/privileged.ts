/** Lets the application ask for an administrator, for one command of a desktop step. */
import { homedir } from 'node:os';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { Refusal, type Runner } from '../runner.ts';
import { newId } from './held.ts';

const POLL_MS = 100;
const ASKED_MS = 15_000;

export async function runAsAdministrator(runner: Runner, { argv, timeoutMs }: JsonRecord): Promise<JsonRecord> {
  async function ask(kind: string, args: JsonRecord): Promise<JsonRecord> {
    const answer = await runner.ask('host.request', { requestId: newId('host_request'), kind, args }, ASKED_MS);
    if (isRecord(answer) && isRecord(answer['result'])) return answer['result'];
    throw new Refusal('administrator_unavailable');
  }
  const operationId = newId('privileged');
  // The prompt has given the rights already.
  const words = (argv as string[]).map(word => word.replace(/^\s*(?:\/usr\/bin\/)?sudo\s+/, ''));
  await ask('command.privileged.start', { operationId, argv: words, cwd: homedir(), timeoutMs: timeoutMs ?? 60_000 });
  for (;;) {
    const { state, result } = await ask('command.privileged.status', { operationId });
    if (state === 'done' && isRecord(result)) {
      if (result['ok'] !== true) throw new Refusal(String(result['code']));
      return result;
    }
    await new Promise(resolve => setTimeout(resolve, POLL_MS));
  }
}
