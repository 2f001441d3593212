/** A live frame that nobody here can read costs the run nothing: it is passed over, and the developer is told. */
import { isRecord, own, type Reader } from '../../../shared/reading/read.ts';
import { code } from '../../../shared/reading/values.ts';
import { reportTimelineDiagnostic, type TimelineDiagnostic } from '../../fact-forms/timelineDiagnostics.ts';

export const ASSISTANT_RUN_STREAM_FRAME_SKIPPED_REASON = 'stream.frame_skipped';

const typeName = code(80);
const idName = code(512);

/** How many reasons a failed parse gives. */
export const streamFrameIssueCount = (error: unknown): number =>
  isRecord(error) && Array.isArray(error.issues) ? error.issues.length : 0;

/** Whether the frame claims to be a durable event. Those are read strictly: passing one over would lose its place. */
export const hasDurableFrameIdentity = (frame: unknown): boolean =>
  isRecord(frame) && (Object.hasOwn(frame, 'eventId') || Object.hasOwn(frame, 'payload'));

/** Only names and counts are told of a frame, never what it says. */
export function skipAssistantRunStreamFrame(frame: unknown, issueCount: number): { kind: 'ignored' } {
  const sent = isRecord(frame) ? frame : {};
  const name = (read: Reader<string>, key: string) => read(own(sent, key)) ?? null;
  reportTimelineDiagnostic({
    event: name(typeName, 'type') ?? 'invalid',
    reason: ASSISTANT_RUN_STREAM_FRAME_SKIPPED_REASON,
    runId: name(idName, 'runId'),
    seq: [own(sent, 'seq'), own(sent, 'afterSeq')].find(Number.isSafeInteger) ?? null,
    issueCount,
  });
  return { kind: 'ignored' };
}

export const countSkippedStreamFrames = (diagnostics: readonly Pick<TimelineDiagnostic, 'reason'>[]): number =>
  diagnostics.filter(({ reason }) => reason === ASSISTANT_RUN_STREAM_FRAME_SKIPPED_REASON).length;
