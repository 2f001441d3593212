/** The pages' way to the Command Bus. No approval leaves this computer without its review. */
import { COMMAND_BUS_BASE, COMMAND_BUS_WINDOW_BASE, commandRoutes } from '../../core-contracts/commands/routes.ts';
import { IDEMPOTENCY_KEY_HEADER, PENDING_SOURCES_HEADER } from '../../core-contracts/headers.ts';
import type { AnyRoute } from '../../core-contracts/routes.ts';
import { coreErrorCode } from '../../shared/coreErrorBody.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord } from '../../shared/reading/read.ts';
import type { IpcAnswer } from '../../window-contract/requests/request.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import { bridgedAnswer } from '../shared/core-requests/relayedAnswer.ts';
import { commandBusApprovalKey } from './approvalReviewGate.ts';
import type { SendGatedApproval } from './gatedApprovalSender.ts';

export interface CommandBusOptions {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  gatewayBaseUrl: string;
  userToken(): string;
  /** Reviews an approval before it sends it. */
  sendGatedApproval: SendGatedApproval;
}

interface CommandBusAsked {
  method: string;
  body?: unknown;
  idempotencyKey?: string;
}

const TIMEOUT_MS = 15_000;
const IDEMPOTENCY_KEY = /^[!-~]{1,256}$/;
const admitted: readonly AnyRoute[] = Object.values(commandRoutes);
/** A repeat would change files a second time. */
const NEEDS_KEY = [commandRoutes.editPlan, commandRoutes.checkpointRestore];

/** Core's path for one that a page writes under its own base. Throws for any other path or method. */
export function normalizeDesktopCommandBusPath(path: string, method: string): string {
  const isOfBus = path.startsWith(`${COMMAND_BUS_WINDOW_BASE}/`);
  const target = isOfBus ? COMMAND_BUS_BASE + path.slice(COMMAND_BUS_WINDOW_BASE.length) : '';
  // An encoded letter is another path to us and may be the same one to Core.
  if (target.includes('%') || !admitted.some(route => route.accepts(target, method)))
    throw new Error('command_bus_path_not_allowed');
  return target;
}

export function createCommandBus({ fetchJson, gatewayBaseUrl, userToken, sendGatedApproval }: CommandBusOptions) {
  async function send(
    path: string,
    { method, idempotencyKey: key, ...asked }: CommandBusAsked,
  ): Promise<IpcAnswer & { pendingSources?: string }> {
    const target = normalizeDesktopCommandBusPath(path, method);
    // What is judged, reviewed and sent is one and the same: a key without a value would count here and be gone at Core.
    const body: unknown = method === 'POST' ? JSON.parse(JSON.stringify(asked.body ?? {})) : undefined;
    if (key !== undefined && !IDEMPOTENCY_KEY.test(key)) throw new Error('command_bus_idempotency_invalid');
    if (key === undefined && NEEDS_KEY.some(route => route.accepts(target))) {
      throw new Error('command_bus_idempotency_required');
    }
    const token = userToken();
    if (token === '') throw new Error('command_bus_auth_required');

    const transmit = (sent: unknown) =>
      fetchJson(gatewayBaseUrl + target, {
        method,
        headers: {
          Accept: 'application/json',
          Authorization: `Bearer ${token}`,
          ...(method === 'POST' && { 'Content-Type': 'application/json' }),
          ...(method === 'POST' && key !== undefined && { [IDEMPOTENCY_KEY_HEADER]: key }),
        },
        ...(method === 'POST' && { body: JSON.stringify(sent) }),
        timeoutMs: TIMEOUT_MS,
      });

    const approval = commandBusApprovalKey(target, body);
    if (!approval || !isRecord(body)) return answerOf(await transmit(body));
    const inspect = ({ status, data }: JsonAnswer) => ({ status, code: coreErrorCode(data) });
    const outcome = await sendGatedApproval(approval, body, transmit, inspect);
    if (outcome.action === 'sent') return answerOf(outcome.result);
    const { code, message, status } = outcome;
    return { success: false, status, payload: { ok: false, error: { code, message } }, error: message };
  }

  return {
    async handleCommandBusRequest(path: string, asked: CommandBusAsked) {
      try {
        return await send(path, asked);
      } catch (error) {
        return { success: false, error: messageOf(error) };
      }
    },
  };
}

function answerOf(answer: JsonAnswer) {
  const pendingSources = answer.headers?.get(PENDING_SOURCES_HEADER);
  return { ...bridgedAnswer(answer), ...(pendingSources && { pendingSources }) };
}
