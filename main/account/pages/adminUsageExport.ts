/** The usage of all accounts as a file, which may take long and be large: it goes around the hub's requests for JSON. */
import type { Fetch } from '../../../core-adapter/core-access/clientContractFetch.ts';
import type { Clock } from '../../../shared/clock.ts';
import { parsedJson } from '../../../shared/json.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import type { AdminAnswer, UsageExport } from '../../../window-contract/requests/account.ts';
import { relayedAnswer } from '../../shared/core-requests/relayedAnswer.ts';

const TIMEOUT_MS = 120_000;
const CSV_MAX = 64 * 1024 * 1024;
const FILE_NAME = /filename="([A-Za-z0-9_.-]{1,120}\.csv)"/;

export async function fetchAdminUsageCsv(
  url: string,
  headers: Readonly<Record<string, string>>,
  { fetch, clock }: { fetch: Fetch; clock: Clock },
): Promise<AdminAnswer<UsageExport>> {
  const abort = new AbortController();
  const stopTimer = clock.after(TIMEOUT_MS, () => abort.abort(new Error(`Request timed out after ${TIMEOUT_MS}ms`)));
  try {
    const response = await fetch(url, {
      headers: { ...headers, Accept: 'text/csv' },
      redirect: 'error',
      signal: abort.signal,
    });
    const { ok, status } = response;
    const csv = await readText(response, CSV_MAX);
    if (!ok) {
      const { code } = relayedAnswer({ ok, status, data: parsedJson(csv ?? '') });
      return { success: false, status, ...(code !== undefined && { code }) };
    }
    if (csv === null) return { success: false, status: 413, code: 'admin_export_too_large' };
    const [, fileName = 'veskbrell-usage.csv'] =
      FILE_NAME.exec(response.headers.get('content-disposition') ?? '') ?? [];
    return { success: true, status, payload: { csv, fileName } };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  } finally {
    stopTimer();
  }
}

/** With its byte-order mark, by which a spreadsheet knows the encoding. Null, and read no further, when it is longer. */
async function readText({ body }: Response, max: number): Promise<string | null> {
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  let text = '';
  for await (const part of body ?? []) {
    text += decoder.decode(part, { stream: true });
    if (text.length > max) return null;
  }
  text += decoder.decode();
  return text.length > max ? null : text;
}
