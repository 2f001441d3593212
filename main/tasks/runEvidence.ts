/**
 * The pictures that a run kept as proof of what it saw and did. A page names a run and a picture; the path is made here.
 * An image goes to the page in memory and nowhere else.
 */

import {
  RUN_TIMELINE_EVIDENCE_LIMITS,
  readRunEvidenceClearResponse,
  readRunEvidenceListResponse,
  runEvidenceErrorCode,
  runEvidenceItemPath,
  runEvidencePath,
} from '../../core-adapter/conversation-facts/progress/runEvidence.ts';
import type { Fetch } from '../../core-adapter/core-access/clientContractFetch.ts';
import { BodyError, boundedBody, boundedText } from '../../shared/boundedBody.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { type PictureType, pictureTypeOf } from '../../shared/firstBytes.ts';
import { parsedJson } from '../../shared/json.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import type { RunEvidenceCleared, RunEvidenceImage, RunEvidenceList } from '../../window-contract/requests/tasks.ts';

export interface RunEvidencePorts {
  /** Empty when signed out. */
  token(): string;
  baseUrl: string;
  fetch?: Fetch;
  /** For the head of an answer, and again for each piece of its body: a slow line is not cut. */
  timeoutMs?: number;
  clock?: Clock;
}

const TIMEOUT_MS = 30_000;
const JSON_MAX_BYTES = 1_000_000;
/** The types that are shown, each with the length that its first bytes alone have. */
const SHOWN: Partial<Record<PictureType, number>> = { 'image/png': 8, 'image/jpeg': 3, 'image/webp': 12 };

const refusal = (code: string, status?: number): Refusal => ({
  success: false,
  code,
  ...(status !== undefined && { status }),
});

function tokenOf({ token }: RunEvidencePorts): string {
  try {
    return token().trim();
  } catch {
    return '';
  }
}

/** Sends one request, and lets `read` have its answer. Whatever goes wrong on the way is a refusal. */
async function exchange<T>(
  method: 'GET' | 'DELETE',
  path: string | null,
  accept: string,
  ports: RunEvidencePorts,
  read: (response: Response) => Promise<T | Refusal>,
): Promise<T | Refusal> {
  if (path === null) return refusal('evidence_request_invalid', 400);
  const { baseUrl, clock = systemClock, timeoutMs = TIMEOUT_MS } = ports;
  const token = tokenOf(ports);
  if (token === '') return refusal('assistant_run_bff_auth_required', 401);
  // Looked up at each call: others wrap it.
  const send = ports.fetch ?? globalThis.fetch;
  const late = new AbortController();
  const stopTimer = clock.after(timeoutMs, () => late.abort());
  try {
    const response = await send(baseUrl + path, {
      method,
      headers: { Accept: accept, Authorization: `Bearer ${token}` },
      redirect: 'error',
      signal: late.signal,
    });
    stopTimer();
    return await read(response);
  } catch (error) {
    if (error instanceof BodyError && error.code === 'body_too_large') return refusal('evidence_too_large');
    const isLate = late.signal.aborted || error instanceof BodyError;
    return refusal(isLate ? 'evidence_device_timeout' : 'evidence_unavailable');
  } finally {
    stopTimer();
  }
}

const idle = ({ timeoutMs = TIMEOUT_MS, clock = systemClock }: RunEvidencePorts) => ({ idleMs: timeoutMs, clock });

async function jsonOf(response: Response, ports: RunEvidencePorts): Promise<unknown> {
  if (!response.headers.get('content-type')?.includes('json')) return undefined;
  return parsedJson(await boundedText(response, { max: JSON_MAX_BYTES, ...idle(ports) }));
}

/** Its status says enough where the reason does not arrive. */
const refused = async (response: Response, ports: RunEvidencePorts) =>
  refusal(runEvidenceErrorCode(response.status, await jsonOf(response, ports).catch(() => undefined)), response.status);

export const readRunEvidenceImage = (
  runId: unknown,
  ref: unknown,
  variant: unknown,
  ports: RunEvidencePorts,
): Promise<RunEvidenceImage | Refusal> =>
  exchange('GET', runEvidenceItemPath(runId, ref, variant), Object.keys(SHOWN).join(', '), ports, async response => {
    const { ok, status, headers } = response;
    if (!ok) return refused(response, ports);
    const mimeType = (headers.get('content-type') ?? '').split(';', 1)[0]!.trim().toLowerCase();
    const beginning = Object.hasOwn(SHOWN, mimeType) ? SHOWN[mimeType as PictureType]! : null;
    if (beginning === null) {
      void response.body?.cancel().catch(() => {});
      return refusal('evidence_not_image', status);
    }
    const bytes = await boundedBody(response, { max: RUN_TIMELINE_EVIDENCE_LIMITS.bytes, ...idle(ports) });
    if (bytes.length === 0) return refusal('evidence_too_large', status);
    if (pictureTypeOf(bytes) !== mimeType || bytes.length <= beginning) return refusal('evidence_not_image', status);
    const sha256 = headers.get('x-vesk-evidence-sha256') ?? '';
    return {
      success: true,
      status,
      dataUrl: `data:${mimeType};base64,${Buffer.from(bytes).toString('base64')}`,
      mimeType,
      sha256: /^[0-9a-f]{64}$/.test(sha256) ? sha256 : null,
    };
  });

export const listRunEvidence = (runId: unknown, ports: RunEvidencePorts): Promise<RunEvidenceList | Refusal> =>
  exchange('GET', runEvidencePath(runId), 'application/json', ports, async response => {
    if (!response.ok) return refused(response, ports);
    const read = readRunEvidenceListResponse(await jsonOf(response, ports));
    return read ? { success: true, items: read.items } : refusal('evidence_answer_invalid', response.status);
  });

export const clearRunEvidence = (runId: unknown, ports: RunEvidencePorts): Promise<RunEvidenceCleared | Refusal> =>
  exchange('DELETE', runEvidencePath(runId), 'application/json', ports, async response => {
    if (!response.ok) return refused(response, ports);
    const read = readRunEvidenceClearResponse(await jsonOf(response, ports));
    if (!read) return refusal('evidence_answer_invalid', response.status);
    const { coreCleared: cleared, deviceState, deviceCleared } = read;
    return { success: true, clear: { cleared, deviceState, deviceCleared } };
  });

export const openRunEvidence = (ports: RunEvidencePorts) => ({
  handlers: {
    'assistantRun:getEvidence': (_event: unknown, runId: unknown, ref: unknown, variant: unknown) =>
      readRunEvidenceImage(runId, ref, variant, ports),
    'assistantRun:listEvidence': (_event: unknown, runId: unknown) => listRunEvidence(runId, ports),
    'assistantRun:clearEvidence': (_event: unknown, runId: unknown) => clearRunEvidence(runId, ports),
  },
});
