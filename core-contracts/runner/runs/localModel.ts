/** The model on this computer that answers where nothing of a project may leave it. */
import { isRecord, own } from '../../../shared/reading/read.ts';
import { isLoopbackHost } from './previewFact.ts';

export interface LocalModelConfig {
  endpoint: string;
  model: string;
}
export type LocalModelRefusal =
  | 'local_model_endpoint_invalid'
  | 'local_model_endpoint_not_http'
  | 'local_model_endpoint_not_loopback'
  | 'local_model_name_invalid';

const trimmed = (input: unknown, key: string) => {
  const value = isRecord(input) ? own(input, key) : undefined;
  return typeof value === 'string' ? value.trim() : '';
};

export function validateLocalModelConfig(
  input: unknown,
): { ok: true; value: LocalModelConfig } | { ok: false; code: LocalModelRefusal } {
  const refuse = (code: LocalModelRefusal) => ({ ok: false as const, code });
  const endpoint = trimmed(input, 'endpoint');
  if (endpoint === '' || endpoint.length > 512 || !URL.canParse(endpoint))
    return refuse('local_model_endpoint_invalid');
  const url = new URL(endpoint);
  if (url.protocol !== 'http:') return refuse('local_model_endpoint_not_http');
  if (!isLoopbackHost(url.hostname)) return refuse('local_model_endpoint_not_loopback');
  // An empty query or fragment leaves its sign in the address alone.
  if (url.username || url.password || /[?#]/.test(url.href)) return refuse('local_model_endpoint_invalid');
  const model = trimmed(input, 'model');
  if (!/^[^\u0000-\u001f\u007f]{1,200}$/.test(model)) return refuse('local_model_name_invalid');
  return { ok: true, value: { endpoint: url.href, model } };
}
