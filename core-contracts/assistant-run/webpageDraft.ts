/** The web page that a run is still writing, as Core keeps and launches it. Members that no list names pass. */
import { asSent, optional, type Read, record } from '../../shared/reading/read.ts';
import { digest, id, int, is } from '../../shared/reading/values.ts';
import { assistantRunId } from './events.ts';

/** The most that a draft's document takes, in bytes. */
export const WEBPAGE_DRAFT_MAX_BYTES = 512_000;
const webpageDraftId = id('webpage_draft');

export const AssistantWebpageDraftReferenceV1 = asSent(
  record({
    draftId: webpageDraftId,
    attemptGeneration: int(1),
    snapshotSeq: int(1, 64),
    contentDigest: digest,
    byteLength: optional(int(1, WEBPAGE_DRAFT_MAX_BYTES)),
  }),
);
export type AssistantWebpageDraftReferenceV1 = Read<typeof AssistantWebpageDraftReferenceV1>;

const launch = { runId: assistantRunId, conversationId: assistantRunId, reference: AssistantWebpageDraftReferenceV1 };
export const AssistantWebpageDraftLaunchRequestV1 = asSent(record(launch));
export type AssistantWebpageDraftLaunchRequestV1 = Read<typeof AssistantWebpageDraftLaunchRequestV1>;
export const AssistantWebpageDraftLaunchResponseV1 = asSent(record({ ok: is(true), launch: asSent(record(launch)) }));
export type AssistantWebpageDraftLaunchResponseV1 = Read<typeof AssistantWebpageDraftLaunchResponseV1>;
