/** Fetches the files of maps from Core in the signed-in user's name. They are data that never run, and none is kept. */
import type { Fetch } from '../../core-adapter/core-access/clientContractFetch.ts';
import { uiTilePathKind } from '../../core-contracts/ui-components/libraries.ts';
import { boundedBody } from '../../shared/boundedBody.ts';
import { mimeTypeOfAnswer } from '../shared/core-requests/readBytes.ts';

export const UI_TILE_SOURCE_MAX_BYTES = 4 * 1024 * 1024;
export const UI_TILE_STYLE_MAX_BYTES = 2 * 1024 * 1024;

const VECTOR = ['application/x-protobuf', 'application/vnd.mapbox-vector-tile'];
const TYPES: Readonly<Record<string, readonly string[]>> = {
  json: ['application/json'],
  png: ['image/png'],
  jpg: ['image/jpeg'],
  jpeg: ['image/jpeg'],
  webp: ['image/webp'],
  pbf: VECTOR,
  mvt: VECTOR.toReversed(),
};

export interface UiTileResult {
  status: number;
  type: string | null;
  body: Uint8Array | null;
  retryAfter: string | null;
}
export type UiTilesFetch = (path: string) => Promise<UiTileResult>;

export interface UiTilesFetchOptions {
  coreBaseUrl: string;
  /** Asked anew for every file. */
  token(): string | Promise<string>;
  fetch?: Fetch;
  timeoutMs?: number;
}

const refused = (status: number, retryAfter: string | null = null): UiTileResult => ({
  status,
  type: null,
  body: null,
  retryAfter,
});

export function createUiTilesFetch(options: UiTilesFetchOptions): UiTilesFetch {
  const { coreBaseUrl, token, fetch = globalThis.fetch, timeoutMs = 15_000 } = options;
  const base = coreBaseUrl.replace(/\/+$/, '');
  const bearer = async () => {
    try {
      return (await token()).trim();
    } catch {
      return '';
    }
  };
  return async path => {
    const kind = uiTilePathKind(path);
    if (!kind || !/^https?:\/\//.test(base)) return refused(404);
    const signedIn = await bearer();
    if (!signedIn) return refused(401);
    const types = TYPES[path.slice(path.lastIndexOf('.') + 1)] ?? [];
    const max = kind === 'tile' ? UI_TILE_SOURCE_MAX_BYTES : UI_TILE_STYLE_MAX_BYTES;
    try {
      const answer = await fetch(base + path, {
        headers: { Accept: types.join(', '), Authorization: `Bearer ${signedIn}` },
        credentials: 'omit',
        redirect: 'error',
        signal: AbortSignal.timeout(timeoutMs),
      });
      const type = mimeTypeOfAnswer(answer.headers);
      if (!answer.ok || !types.includes(type)) {
        await answer.body?.cancel();
        const [retryAfter = null] = /^\d{1,5}$/.exec(answer.headers.get('retry-after') ?? '') ?? [];
        return answer.ok ? refused(502) : refused(answer.status, retryAfter);
      }
      return { status: 200, type, body: await boundedBody(answer, { max }), retryAfter: null };
    } catch {
      return refused(502);
    }
  };
}
