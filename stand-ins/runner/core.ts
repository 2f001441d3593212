/** Core, as the Runner reaches it: through the application, which adds the session and the device's proof. */
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { hex } from './proofs.ts';
import { Refusal, type Runner } from './runner.ts';

export const coreOf =
  (runner: Runner) =>
  async (method: 'GET' | 'POST', path: string, body?: JsonRecord, timeoutMs?: number): Promise<JsonRecord> => {
    const request = { requestId: `core_request_${hex(16)}`, method, path, ...(body && { body }) };
    const outcome = await runner.ask('core.deviceRequest', request, timeoutMs);
    const { status, body: answer } = isRecord(outcome) ? outcome : {};
    const told = isRecord(answer) ? answer : {};
    if (typeof status === 'number' && status >= 200 && status < 300) return told;
    const error = own(told, 'error');
    const details = isRecord(error) ? error : {};
    throw new Refusal(String(details['code'] ?? 'core_unavailable'), { status, ...details });
  };
