import { isRecord, own } from '../../../shared/reading/read.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { durableRunError } from './chatRequests.ts';
import type { JsonAnswer } from './fetchJson.ts';

const text = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** Core's answer as a page gets it: the body unread, or of a refusal the code and the words that Core gave. */
export function relayedAnswer({ ok, status, data }: Pick<JsonAnswer, 'ok' | 'status' | 'data'>): IpcAnswer {
  if (ok) return { success: true, status, payload: data };
  const body = isRecord(data) ? data : {};
  const nested = own(body, 'error');
  const refusal = isRecord(nested) ? nested : {};
  const code = text(own(refusal, 'code')) ?? text(own(body, 'code'));
  const error = text(own(refusal, 'message'));
  return { success: false, status, ...(code !== undefined && { code }), ...(error !== undefined && { error }) };
}

/** Core's answer as a page gets it that shows refusals in words alone. */
export const bridgedAnswer = ({ ok, status, data }: Pick<JsonAnswer, 'ok' | 'status' | 'data'>): IpcAnswer => ({
  success: ok,
  status,
  payload: data,
  ...(!ok && { error: durableRunError(data, status) }),
});
