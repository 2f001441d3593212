/** Videos that Core has made. */ // assumed
import { exact, list, nullable, optional, type Read } from '../../shared/reading/read.ts';
import { code, count, int, like, number, oneOf, text, time } from '../../shared/reading/values.ts';
import { CATALOG_MODEL_ID } from '../account/modelValues.ts';
import { ID_FORMS } from '../ids.ts';

const conversationId = like(ID_FORMS.conversationId);
const runId = like(ID_FORMS.runId);
const modelId = like(CATALOG_MODEL_ID);
const jobId = like(/^[A-Za-z0-9_.:-]{1,200}$/);
const state = oneOf(['queued', 'running', 'succeeded', 'failed', 'cancelled']);

export const MediaVideoJobCreateRequestV1 = exact({
  conversationId,
  runId,
  prompt: text(16_000),
  modelId: optional(modelId),
  durationSeconds: optional(int(1, 600)),
  aspectRatio: optional(like(/^[1-9]\d?:[1-9]\d?$/)),
});
export type MediaVideoJobCreateRequestV1 = Read<typeof MediaVideoJobCreateRequestV1>;

export const MediaVideoJobV1 = exact({
  jobId,
  conversationId,
  runId,
  modelId: nullable(modelId),
  state,
  /** From 0 to 1. */
  progress: nullable(number(0, 1)),
  artifactId: nullable(like(ID_FORMS.artifactId)),
  failureCode: nullable(code(120)),
  latestEventSeq: count,
  createdAt: time,
  updatedAt: time,
});
export type MediaVideoJobV1 = Read<typeof MediaVideoJobV1>;

export const MediaVideoJobEventPageV1 = exact({
  jobId,
  events: list(exact({ seq: int(1), state, progress: nullable(number(0, 1)), createdAt: time })),
  latestEventSeq: count,
});
export type MediaVideoJobEventPageV1 = Read<typeof MediaVideoJobEventPageV1>;
