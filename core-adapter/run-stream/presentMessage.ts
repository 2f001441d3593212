/** A stored message as the window shows it: with its run, and with what belongs to that run beside the text. */
import { own } from '../../shared/reading/read.ts';
import { type AssistantArtifactCardView, presentAssistantArtifactCard } from '../artifacts/runArtifacts.ts';
import { isAssistantRunContractFailure } from '../fact-forms/assistantRunErrors.ts';
import type { AssistantRunEvent } from '../fact-forms/observation.ts';
import {
  type AssistantRunDocumentSummary,
  summarizeAssistantRunDocument,
} from '../run-step-facts/documentRouteFacts.ts';
import {
  isAssistantRunLibraryRouteRule,
  readAssistantRunPublicRouteRule,
} from '../run-step-facts/routeDecisionExtras.ts';
import type { UiComponentSnapshotFact } from '../ui-components/componentFacts.ts';
import type { UiComponentState } from '../ui-components/componentState.ts';
import type { AssistantRunDeviceSummaryAfterStop } from './state/assistantRunRelation.ts';
import type { AssistantRunMessage, AssistantRunRecord, AssistantRunState } from './state/runState.ts';

export type PresentedAssistantRun = Omit<AssistantRunRecord, 'events'> & {
  readonly events: readonly AssistantRunEvent[];
  readonly route?: unknown;
};

export interface PresentedAssistantRunMessage extends AssistantRunMessage {
  readonly durableRun?: PresentedAssistantRun;
  readonly runProvenance?: readonly unknown[];
  readonly uiComponentStates?: readonly UiComponentState[];
  /** In the shape of the events that committed them: the window tells the two by their `eventId`. */
  readonly uiComponentFacts?: readonly UiComponentSnapshotFact[];
  readonly deviceSummaryAfterStop?: AssistantRunDeviceSummaryAfterStop;
  readonly assistantArtifact?: PresentedAssistantArtifact;
}

/** The card of the version that the message brought; `document` tells how Core made it, where it is a document. */
export type PresentedAssistantArtifact = AssistantArtifactCardView & {
  readonly document?: AssistantRunDocumentSummary;
  /** It belongs to no folder of the chat's project. */
  readonly staysInLibrary?: true;
};

/** The run with the way that Core chose for it, and with these of its events. */
export function presentAssistantRun(
  state: AssistantRunState,
  run: AssistantRunRecord,
  events: readonly AssistantRunEvent[] = run.events.toArray(),
): PresentedAssistantRun {
  const decision = state.routeDecisionsByRunId.get(run.runId);
  const route = decision && own(decision, 'route');
  return { ...run, events, ...(route !== undefined && { route }) };
}

/** Null where the version is not held. An unknown card never hides its message. */
function cardOf({ artifactState }: AssistantRunState, card: unknown): AssistantArtifactCardView | null {
  try {
    return presentAssistantArtifactCard(artifactState, card);
  } catch (error) {
    if (isAssistantRunContractFailure(error)) return null;
    throw error;
  }
}

function artifactOf(
  state: AssistantRunState,
  artifactCard: AssistantRunMessage['artifactCard'],
  run: AssistantRunRecord | null,
): PresentedAssistantArtifact | null {
  const card = artifactCard ? cardOf(state, artifactCard) : null;
  if (!card || !run) return card;
  const { artifactId, artifactVersionId } = card;
  const document = summarizeAssistantRunDocument(run.events.toArray(), {
    runId: run.runId,
    artifactId,
    artifactVersionId,
  });
  const decision = state.routeDecisionsByRunId.get(run.runId);
  const rule = decision ? readAssistantRunPublicRouteRule(own(decision, 'routeRule')) : null;
  const staysInLibrary = isAssistantRunLibraryRouteRule(rule);
  if (!document && !staysInLibrary) return card;
  return { ...card, ...(document && { document }), ...(staysInLibrary && { staysInLibrary }) };
}

const someOf = <T>(list: readonly T[] | undefined) => (list && list.length > 0 ? list : undefined);

export function presentAssistantRunMessage(
  state: AssistantRunState,
  message: AssistantRunMessage,
): PresentedAssistantRunMessage {
  const run = (message.runId && state.runs.get(message.runId)) || null;
  const assistantArtifact = artifactOf(state, message.artifactCard, run);
  const withArtifact = assistantArtifact && { assistantArtifact };
  if (!run) return { ...message, ...withArtifact };
  const { runId } = run;
  const runProvenance = someOf(state.provenanceByRunId?.get(runId));
  const uiComponentStates = someOf(state.uiComponentStatesByRunId?.get(runId));
  const uiComponentFacts = someOf(state.uiComponentsByRunId?.get(runId));
  const deviceSummaryAfterStop = state.deviceSummaryAfterStopByRunId?.get(runId);
  return {
    ...message,
    durableRun: presentAssistantRun(state, run),
    ...(runProvenance && { runProvenance }),
    ...(uiComponentStates && { uiComponentStates }),
    ...(uiComponentFacts && { uiComponentFacts }),
    ...(deviceSummaryAfterStop && { deviceSummaryAfterStop }),
    ...withArtifact,
  };
}

export const presentAssistantRunMessages = (state: AssistantRunState): PresentedAssistantRunMessage[] =>
  state.messages.map(message => presentAssistantRunMessage(state, message));
