/** Fetches the UI libraries that Core hosts for everybody: the manifest and the files that it names. */
import { createHash } from 'node:crypto';
import type { Fetch } from '../../core-adapter/core-access/clientContractFetch.ts';
import { digestsIn, isUiLibsBridgePath, UI_LIBS_MAX_BYTES } from '../../core-contracts/ui-components/libraries.ts';
import { BodyError, boundedBody } from '../../shared/boundedBody.ts';
import type { UiLibsFetchResult } from '../../window-contract/requests/uiLibs.ts';
import { mimeTypeOfAnswer } from '../shared/core-requests/readBytes.ts';

export type UiLibsFetch = (path: string) => Promise<UiLibsFetchResult>;

export interface UiLibsBridgeOptions {
  coreBaseUrl: string;
  fetch?: Fetch;
  timeoutMs?: number;
}

const TYPES: ReadonlySet<string> = new Set([
  'application/javascript',
  'application/json',
  'text/javascript',
  'text/css',
]);

const failed = (status: number): UiLibsFetchResult => ({ ok: false, status, body: '' });

export function createUiLibsBridge({ coreBaseUrl, fetch = globalThis.fetch, timeoutMs = 20_000 }: UiLibsBridgeOptions) {
  const base = coreBaseUrl.replace(/\/+$/, '');
  return async (path: string): Promise<UiLibsFetchResult> => {
    if (!isUiLibsBridgePath(path)) return failed(400);
    try {
      const answer = await fetch(base + path, {
        headers: { Accept: '*/*' },
        credentials: 'omit',
        redirect: 'error',
        signal: AbortSignal.timeout(timeoutMs),
      });
      const { headers } = answer;
      const isFit =
        TYPES.has(mimeTypeOfAnswer(headers)) && Number(headers.get('content-length') ?? 0) <= UI_LIBS_MAX_BYTES;
      if (!answer.ok || !isFit) {
        await answer.body?.cancel();
        return failed(answer.ok ? 415 : answer.status);
      }
      const bytes = await boundedBody(answer, { max: UI_LIBS_MAX_BYTES });
      // With its byte order mark: the digest is that of all bytes.
      return { ok: true, status: answer.status, body: new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes) };
    } catch (error) {
      return failed(error instanceof BodyError ? 413 : 502);
    }
  };
}

/** Whether the bytes have one of the digests. */
export const digestMatches = (bytes: Uint8Array, integrity: string): boolean =>
  digestsIn(integrity).some(({ name, base64 }) => createHash(name).update(bytes).digest('base64') === base64);
