/** Has Core make videos, and follows how far they are. */
import {
  MediaVideoJobCreateRequestV1,
  MediaVideoJobEventPageV1,
  MediaVideoJobV1,
} from '../../core-contracts/artifacts/mediaGeneration.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import { count, text } from '../../shared/reading/values.ts';

/** Sends one request and gives the decoded answer. */
export type MediaTransport = (
  path: string,
  request: { method: 'GET' } | { method: 'POST'; body: JsonRecord; idempotencyKey: string },
) => Promise<unknown>;

const idempotency = text(256);

export function createMediaGenerationClient(transport: MediaTransport, basePath = '/api/media-generation') {
  const jobs = `${basePath.replace(/\/$/, '')}/video-jobs`;
  const pathOf = (jobId: string) => `${jobs}/${encodeURIComponent(jobId)}`;
  return {
    async createVideoJob(wanted: MediaVideoJobCreateRequestV1, idempotencyKey: string): Promise<MediaVideoJobV1> {
      const body = parse(MediaVideoJobCreateRequestV1, wanted);
      if (idempotency(idempotencyKey) === undefined) {
        throw new Error('Media generation idempotency key is invalid.');
      }
      return parseMediaVideoJobResponse(await transport(jobs, { method: 'POST', body, idempotencyKey }));
    },
    async getVideoJob(jobId: string): Promise<MediaVideoJobV1> {
      return parseMediaVideoJobResponse(await transport(pathOf(jobId), { method: 'GET' }));
    },
    async events(jobId: string, afterSeq: number): Promise<MediaVideoJobEventPageV1> {
      if (count(afterSeq) === undefined) throw new Error('Media generation cursor is invalid.');
      const path = `${pathOf(jobId)}/events?afterSeq=${afterSeq}`;
      return parseMediaVideoEventPageResponse(await transport(path, { method: 'GET' }));
    },
  };
}

function envelope(answer: unknown, ...keys: string[]): JsonRecord {
  if (!isRecord(answer)) throw new Error('Core media-generation response must be an object.');
  if (Object.keys(answer).length !== keys.length || !keys.every(key => Object.hasOwn(answer, key))) {
    throw new Error('Core media-generation response contains an unknown or missing field.');
  }
  return answer;
}

export function parseMediaVideoJobResponse(answer: unknown): MediaVideoJobV1 {
  const replays = isRecord(answer) && Object.hasOwn(answer, 'replayed');
  const { ok, replayed, job } = envelope(answer, 'job', 'ok', ...(replays ? ['replayed'] : []));
  if (ok !== true || (replays && typeof replayed !== 'boolean')) {
    throw new Error('Core media-generation job response is invalid.');
  }
  return parse(MediaVideoJobV1, job);
}

export function parseMediaVideoEventPageResponse(answer: unknown): MediaVideoJobEventPageV1 {
  const { ok, page } = envelope(answer, 'ok', 'page');
  if (ok !== true) throw new Error('Core media-generation event response is invalid.');
  return parse(MediaVideoJobEventPageV1, page);
}
