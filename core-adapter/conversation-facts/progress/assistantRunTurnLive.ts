/** Reads what the window is told of a turn that goes on, beside its reply. */
import { ifReads, isRecord, nullable, orNull, type Read, type Reader, record } from '../../../shared/reading/read.ts';
import { canonical, text } from '../../../shared/reading/values.ts';
import { items, tolerant } from '../../fact-forms/forms.ts';
import { readAssistantRunModelPolicySnapshot } from '../context/assistantRunModelFacts.ts';
import {
  type AssistantRunAttachmentCoverage,
  readAssistantRunDocumentCoverageSummary,
} from '../context/documentCoverage.ts';
import { type AssistantRunCommentaryDraft, readDraft } from './assistantRunCommentary.ts';
import { type AssistantRunActivityClocks, readAssistantRunActivityClocks } from './assistantRunDelivery.ts';
import { type AssistantRunWaitingUser, readWaitingUser } from './waitingUser.ts';

const draft: Reader<AssistantRunCommentaryDraft> = value => readDraft(value) ?? undefined;
const activity: Reader<AssistantRunActivityClocks> = value => readAssistantRunActivityClocks(value) ?? undefined;
const coverage: Reader<AssistantRunAttachmentCoverage[]> = value =>
  readAssistantRunDocumentCoverageSummary(value) ?? undefined;
/** As Core sent it. */
const modelPolicy: Reader<Record<string, unknown>> = value =>
  isRecord(value) && readAssistantRunModelPolicySnapshot(value) ? { ...value } : undefined;
const wait: Reader<AssistantRunWaitingUser> = value => readWaitingUser(value) ?? undefined;

const update = record({
  sessionId: orNull(text(Number.POSITIVE_INFINITY, 0)),
  runId: canonical(512),
  drafts: items(draft),
  activity: orNull(activity),
  // A key that is left out changes nothing of what the window holds.
  documentCoverage: ifReads(coverage),
  modelPolicy: ifReads(modelPolicy),
  /** Null says that the run no longer waits. */
  waitingUser: ifReads(nullable(wait)),
});
export type AssistantRunTurnLiveUpdate = Read<typeof update>;
export const readAssistantRunTurnLiveUpdate = tolerant(update);
