import { type ApprovalReviewKey, approvalReviewPath } from '../../core-contracts/approvals/approvalReviewContract.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';

const TIMEOUT_MS = 15_000;

export interface CoreReviewReaderOptions {
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  gatewayBaseUrl: string;
  /** Empty when signed out. */
  userToken(): string;
}

/** Reads what Core says of an approval; null when it says nothing. */
export const createCoreReviewReader =
  ({ fetchJson, gatewayBaseUrl, userToken }: CoreReviewReaderOptions) =>
  async (key: ApprovalReviewKey): Promise<unknown> => {
    const path = approvalReviewPath(key);
    const token = userToken();
    if (path === null || token === '') return null;
    const headers = { Accept: 'application/json', Authorization: `Bearer ${token}` };
    const { ok, data } = await fetchJson(gatewayBaseUrl + path, { headers, timeoutMs: TIMEOUT_MS });
    return ok ? data : null;
  };
