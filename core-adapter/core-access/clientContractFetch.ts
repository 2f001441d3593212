import { CLIENT_CONTRACT, CLIENT_CONTRACT_HEADER } from '../../core-contracts/headers.ts';

export type Fetch = typeof globalThis.fetch;
const wrapped = new WeakSet<object>();

/**
 * From now on every request whose address passes `isTarget` says which contract of Core this build was made for, and
 * is led to no other host with what it carries, whichever module sends it.
 */
export function installClientContractFetch(target: { fetch: Fetch }, isTarget: (url: string) => boolean): void {
  if (wrapped.has(target) || typeof target.fetch !== 'function') return;
  wrapped.add(target);
  const send = target.fetch;
  target.fetch = (input, init) => {
    const request = input instanceof Request ? input : null;
    if (!isTarget(request ? request.url : String(input))) return send.call(target, input, init);
    const others = headerPairs(init?.headers ?? request?.headers).filter(
      ([name]) => name.toLowerCase() !== CLIENT_CONTRACT_HEADER.toLowerCase(),
    );
    const headers: [string, string][] = [...others, [CLIENT_CONTRACT_HEADER, CLIENT_CONTRACT]];
    return send.call(target, input, { redirect: 'error', ...init, headers });
  };
}

/** Headers in any form that a request takes, as pairs in the caller's own spelling. */
function headerPairs(headers: RequestInit['headers']): [string, string][] {
  if (!headers) return [];
  if (headers instanceof Headers) return [...headers];
  const pairs = Symbol.iterator in headers ? [...(headers as Iterable<[string, string]>)] : Object.entries(headers);
  return pairs.map(([name, value]) => [String(name), String(value)]);
}
