/**
 * What a newer Core tells of a run beside its record: taken off before the pinned reading, and put into the state once
 * the record is there. Each fact reads alone, and none can fail the answer that it came with.
 */
import { sameJson } from '../../shared/json.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { readAssistantRunModelPolicySnapshot } from '../conversation-facts/context/assistantRunModelFacts.ts';
import {
  type AssistantRunAttachmentCoverage,
  readAssistantRunDocumentCoverageSummary,
  sameAssistantRunDocumentCoverageSummary,
} from '../conversation-facts/context/documentCoverage.ts';
import {
  type ContentProvenanceFact,
  readRunProvenanceSnapshotList,
} from '../conversation-facts/messages/contentProvenance.ts';
import {
  type AssistantRunActivityClocks,
  readAssistantRunActivityClocks,
} from '../conversation-facts/progress/assistantRunDelivery.ts';
import {
  type AssistantRunWaitingUser,
  readAssistantRunWaitingUserSnapshot,
} from '../conversation-facts/progress/waitingUser.ts';
import { withEntry } from '../fact-forms/stateMaps.ts';
import { readUiComponentSnapshotList, type UiComponentSnapshotFact } from '../ui-components/componentFacts.ts';
import { readUiComponentStateList, type UiComponentState } from '../ui-components/componentState.ts';
import { withRunActivity } from './liveFolds.ts';
import {
  type AssistantRunDeviceSummaryAfterStop,
  readAssistantRunDeviceSummaryAfterStop,
} from './state/assistantRunRelation.ts';
import type { AssistantRunState } from './state/runState.ts';
import { withRunWaitingUser } from './state/waitingState.ts';

export interface SnapshotFacts {
  runId: string | null;
  activity: AssistantRunActivityClocks | null;
  /** Null when it does not read: that says nothing, while a missing one says that the run does not wait. */
  waitingUser: AssistantRunWaitingUser | 'absent' | null;
  documentCoverage: readonly AssistantRunAttachmentCoverage[] | null;
  uiComponents: readonly UiComponentSnapshotFact[] | null;
  uiComponentStates: readonly UiComponentState[] | null;
  /** As Core sent it. */
  modelPolicy: JsonRecord | null;
  provenance: readonly ContentProvenanceFact[] | null;
  deviceSummaryAfterStop: AssistantRunDeviceSummaryAfterStop | null;
}
export interface WithheldSnapshotFacts<Body = unknown> extends SnapshotFacts {
  body: Body;
}

const KEYS = [
  'activity',
  'waitingUser',
  'documentCoverage',
  'uiComponents',
  'uiComponentStates',
  'modelPolicy',
  'provenance',
  'deviceSummaryAfterStop',
] as const satisfies (keyof SnapshotFacts)[];

/** The run without these facts, which is the very same one when it has none, and the facts. */
export function withholdRunFacts(run: JsonRecord): { run: JsonRecord; facts: SnapshotFacts } {
  const { runId } = run;
  const policy = own(run, 'modelPolicy');
  const facts: SnapshotFacts = {
    runId: typeof runId === 'string' ? runId : null,
    activity: readAssistantRunActivityClocks(own(run, 'activity')),
    waitingUser: Object.hasOwn(run, 'waitingUser') ? readAssistantRunWaitingUserSnapshot(run.waitingUser) : 'absent',
    documentCoverage: readAssistantRunDocumentCoverageSummary(own(run, 'documentCoverage')),
    uiComponents: readUiComponentSnapshotList(own(run, 'uiComponents')),
    uiComponentStates: readUiComponentStateList(own(run, 'uiComponentStates')),
    modelPolicy: isRecord(policy) && readAssistantRunModelPolicySnapshot(policy) ? policy : null,
    provenance: readRunProvenanceSnapshotList(own(run, 'provenance')),
    deviceSummaryAfterStop: readAssistantRunDeviceSummaryAfterStop(own(run, 'deviceSummaryAfterStop')),
  };
  if (!KEYS.some(key => Object.hasOwn(run, key))) return { run, facts };
  const rest = { ...run };
  for (const key of KEYS) delete rest[key];
  return { run: rest, facts };
}

const NONE: SnapshotFacts = {
  runId: null,
  activity: null,
  waitingUser: null,
  documentCoverage: null,
  uiComponents: null,
  uiComponentStates: null,
  modelPolicy: null,
  provenance: null,
  deviceSummaryAfterStop: null,
};

/** The same for the run of an answer. */
export function withholdSnapshotActivity<Body>(body: Body): WithheldSnapshotFacts<Body> {
  if (!isRecord(body) || !isRecord(body.run)) return { body, ...NONE };
  const { run, facts } = withholdRunFacts(body.run);
  return { body: run === body.run ? body : { ...body, run }, ...facts };
}

type FactMap = {
  [Key in keyof AssistantRunState]-?: NonNullable<AssistantRunState[Key]> extends ReadonlyMap<string, unknown>
    ? Key
    : never;
}[keyof AssistantRunState];
type FactOf<Key extends FactMap> = NonNullable<AssistantRunState[Key]> extends ReadonlyMap<string, infer F> ? F : never;

/** A fact that was not sent, or did not read, leaves the held one. */
function withFact<Key extends FactMap>(
  state: AssistantRunState,
  key: Key,
  runId: string,
  fact: FactOf<Key> | null,
  isSame: (held: FactOf<Key>, fact: FactOf<Key>) => boolean = sameJson,
): AssistantRunState {
  if (fact === null || !state.runs.has(runId)) return state;
  const map = state[key] as ReadonlyMap<string, FactOf<Key>> | undefined;
  const held = map?.get(runId);
  return held !== undefined && isSame(held, fact) ? state : { ...state, [key]: withEntry(map, runId, fact) };
}

const sameComponents = (held: readonly UiComponentSnapshotFact[], next: readonly UiComponentSnapshotFact[]) =>
  held.length === next.length && held.every(({ eventId }, at) => eventId === next[at]!.eventId);

export function restoreSnapshotActivity(state: AssistantRunState, withheld: SnapshotFacts): AssistantRunState {
  const { runId, activity, waitingUser } = withheld;
  if (runId === null) return state;
  let next = activity && state.runs.has(runId) ? withRunActivity(state, runId, activity) : state;
  if (waitingUser !== 'absent') next = waitingUser ? withRunWaitingUser(next, runId, waitingUser) : next;
  else if (next.waitingUserByRunId?.get(runId)) next = withRunWaitingUser(next, runId, null);
  next = withFact(
    next,
    'documentCoverageByRunId',
    runId,
    withheld.documentCoverage,
    sameAssistantRunDocumentCoverageSummary,
  );
  next = withFact(next, 'uiComponentsByRunId', runId, withheld.uiComponents, sameComponents);
  next = withFact(next, 'uiComponentStatesByRunId', runId, withheld.uiComponentStates);
  // What the user chose is fixed when the message is sent.
  next = withFact(next, 'modelPolicyByRunId', runId, withheld.modelPolicy, () => true);
  next = withFact(next, 'provenanceByRunId', runId, withheld.provenance);
  return withFact(next, 'deviceSummaryAfterStopByRunId', runId, withheld.deviceSummaryAfterStop);
}
