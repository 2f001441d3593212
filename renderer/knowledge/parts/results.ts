/** What the requests of this subject bring, as all others answer. */
import type { FoundationAnswer } from '../../../core-adapter/knowledge/foundation.ts';
import type { AgentAnswer } from '../../../window-contract/requests/knowledge.ts';
import { ask, lossOf, type Refusal } from '../../state/bridge.ts';

type Fields = Record<string, unknown>;

export function refusalOf(data: unknown): Refusal {
  const { error, ...flat } = (data ?? {}) as Fields;
  const { code, message } = (typeof error === 'object' && error !== null ? error : flat) as Fields;
  return {
    success: false,
    ...(typeof code === 'string' && { code }),
    ...(typeof message === 'string' && message !== '' && { error: message }),
  };
}

export async function agentResult(request: Promise<AgentAnswer>): Promise<Fields | Refusal> {
  const answer = await ask(request);
  if (!('ok' in answer)) return answer;
  const { ok, status, data } = answer;
  const body = (data ?? {}) as Fields;
  return ok && body['ok'] !== false ? body : { ...refusalOf(data), status, ...lossOf(answer) };
}

export async function foundationResult(request: Promise<FoundationAnswer>): Promise<Fields | Refusal> {
  const answer = await ask(request);
  if (!('ok' in answer)) return answer;
  if (answer.ok) return (answer.data ?? {}) as Fields;
  const { status, code, message } = answer;
  return { success: false, status, code, ...(message !== '' && { error: message }), ...lossOf(answer) };
}
