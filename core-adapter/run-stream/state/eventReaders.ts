/**
 * The readers of the facts that the pinned contract does not know, in the order in which they are asked: where two
 * could claim a fact, the first one has it. Each is asked only about its own steps or its own type of event, so that a
 * fact of somebody else costs one look-up.
 */

import {
  ASSISTANT_DESKTOP_CONTROL_PROVIDER_STEP_ID,
  ASSISTANT_DOCUMENT_PROVIDER_STEP_ID,
  ASSISTANT_PROJECT_EDIT_PROVIDER_STEP_ID,
} from '../../../core-contracts/assistant-run/additiveRoutes.ts';
import { PROGRESS_STEP_EVENT } from '../../../core-contracts/assistant-run/envelope.ts';
import type * as stepIds from '../../../core-contracts/conversation-facts/stepIds.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { parseAssistantRunGroundingEvent } from '../../conversation-facts/context/grounding.ts';
import { parseAssistantRunMemoryProposalEvent } from '../../conversation-facts/context/memoryProposals.ts';
import {
  parseAssistantRunModelCallEvent,
  parseAssistantRunModelDelegationEvent,
  parseAssistantRunTerminalCostEvent,
} from '../../conversation-facts/context/modelCallSteps.ts';
import {
  parseAssistantRunContextStepEvent,
  parseAssistantRunProviderHeartbeatEvent,
} from '../../conversation-facts/context/runProgressFacts.ts';
import { parseAssistantRunSkillsContextEvent } from '../../conversation-facts/context/skillsContext.ts';
import { parseAssistantRunContentProvenanceEvent } from '../../conversation-facts/messages/contentProvenance.ts';
import {
  ASSISTANT_RUN_COMMENTARY_EVENT_TYPE,
  parseAssistantRunCommentaryEvent,
} from '../../conversation-facts/progress/assistantRunCommentary.ts';
import {
  ASSISTANT_USER_INTERJECTION_EVENT_TYPE,
  parseAssistantUserInterjectionEvent,
} from '../../conversation-facts/progress/assistantRunFullDuplex.ts';
import { parseAssistantRunChatToolEvent } from '../../conversation-facts/progress/chatToolSteps.ts';
import { parseAssistantRunIncidentEvent } from '../../conversation-facts/progress/incidents.ts';
import {
  parseAssistantRunDesktopStepRefusedEvent,
  parseAssistantRunScreenshotEvent,
} from '../../conversation-facts/progress/runObservations.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import {
  parseAssistantRunDesktopProviderStartedEvent,
  parseAssistantRunDesktopRouteDecisionEvent,
  parseAssistantRunDocumentProviderStartedEvent,
  parseAssistantRunDocumentRouteDecisionEvent,
  parseAssistantRunKernelRouteDecisionEvent,
  parseAssistantRunProjectEditProviderStartedEvent,
  parseAssistantRunProjectEditRouteDecisionEvent,
} from '../../run-step-facts/additiveRoutes.ts';
import { parseAssistantRunAgentTaskEvent } from '../../run-step-facts/agent-task/agentTaskFacts.ts';
import { parseAssistantRunBrowserPlaneEvent } from '../../run-step-facts/browser/browserPlane.ts';
import { parseAssistantRunDesktopEvent } from '../../run-step-facts/desktopRouteFacts.ts';
import { parseAssistantRunDocumentEvent } from '../../run-step-facts/documentRouteFacts.ts';
import { parseAssistantRunProjectEditEvent } from '../../run-step-facts/projectEditFacts.ts';
import { parseAssistantRunProjectUpdateEvent } from '../../run-step-facts/projectUpdateFacts.ts';
import { parseAssistantRunResearchEvent } from '../../run-step-facts/researchFacts.ts';
import { ROUTE_DECISION_EVENT } from '../../run-step-facts/routeDecisionExtras.ts';
import { parseAssistantRunSurfaceEditEvent } from '../../run-step-facts/surfaceEditFacts.ts';
import { parseAssistantRunToolStepEvent } from '../../run-step-facts/toolStepFacts.ts';
import { parseAssistantRunTruthfulProgressEvent } from '../../run-step-facts/truthfulProgress.ts';
import { parseAssistantRunUiComponentEvent } from '../../ui-components/componentFacts.ts';

type Read = (event: unknown) => AssistantRunEvent | null;

interface EventReader<StepId extends string = never> {
  read: Read;
  /** The steps that it reads, or the type of event where it reads no steps. */
  of: readonly StepId[] | string;
}

const steps = <StepId extends string>(read: Read & { readonly stepIds: readonly StepId[] }): EventReader<StepId> => ({
  read,
  of: read.stepIds,
});
const step = <StepId extends string>(stepId: StepId, read: Read): EventReader<StepId> => ({ read, of: [stepId] });
const decision = (read: Read): EventReader => ({ read, of: ROUTE_DECISION_EVENT });

const EVENT_READERS = [
  { read: parseAssistantRunCommentaryEvent, of: ASSISTANT_RUN_COMMENTARY_EVENT_TYPE },
  steps(parseAssistantRunTruthfulProgressEvent),
  { read: parseAssistantUserInterjectionEvent, of: ASSISTANT_USER_INTERJECTION_EVENT_TYPE },
  steps(parseAssistantRunUiComponentEvent),
  steps(parseAssistantRunContentProvenanceEvent),
  steps(parseAssistantRunBrowserPlaneEvent),
  steps(parseAssistantRunProviderHeartbeatEvent),
  steps(parseAssistantRunContextStepEvent),
  steps(parseAssistantRunGroundingEvent),
  steps(parseAssistantRunSkillsContextEvent),
  steps(parseAssistantRunAgentTaskEvent),
  steps(parseAssistantRunMemoryProposalEvent),
  steps(parseAssistantRunDocumentEvent),
  steps(parseAssistantRunResearchEvent),
  decision(parseAssistantRunDocumentRouteDecisionEvent),
  step(ASSISTANT_DOCUMENT_PROVIDER_STEP_ID, parseAssistantRunDocumentProviderStartedEvent),
  steps(parseAssistantRunDesktopEvent),
  steps(parseAssistantRunToolStepEvent),
  decision(parseAssistantRunDesktopRouteDecisionEvent),
  step(ASSISTANT_DESKTOP_CONTROL_PROVIDER_STEP_ID, parseAssistantRunDesktopProviderStartedEvent),
  steps(parseAssistantRunProjectEditEvent),
  decision(parseAssistantRunProjectEditRouteDecisionEvent),
  step(ASSISTANT_PROJECT_EDIT_PROVIDER_STEP_ID, parseAssistantRunProjectEditProviderStartedEvent),
  decision(parseAssistantRunKernelRouteDecisionEvent),
  steps(parseAssistantRunSurfaceEditEvent),
  steps(parseAssistantRunProjectUpdateEvent),
  steps(parseAssistantRunModelCallEvent),
  steps(parseAssistantRunTerminalCostEvent),
  steps(parseAssistantRunModelDelegationEvent),
  steps(parseAssistantRunDesktopStepRefusedEvent),
  steps(parseAssistantRunScreenshotEvent),
  steps(parseAssistantRunChatToolEvent),
  steps(parseAssistantRunIncidentEvent),
];

type ReadStepId = Extract<(typeof EVENT_READERS)[number]['of'], readonly unknown[]>[number];
type Unread = Exclude<(typeof stepIds)[keyof typeof stepIds], ReadStepId>;
/** The compiler names here the steps that nobody reads: they would vanish without a word. */
true satisfies [Unread] extends [never] ? true : Unread;

const byStepId = new Map<unknown, Read[]>();
const byType = new Map<unknown, Read[]>();
for (const { read, of } of EVENT_READERS) {
  const [index, keys] = typeof of === 'string' ? [byType, [of]] : [byStepId, of];
  for (const key of keys) index.set(key, [...(index.get(key) ?? []), read]);
}

const NONE: readonly Read[] = [];

/** The readers that can claim this event, in their order. */
export function readersOf(event: unknown): readonly Read[] {
  if (!isRecord(event)) return NONE;
  if (event.type !== PROGRESS_STEP_EVENT) return byType.get(event.type) ?? NONE;
  return (isRecord(event.payload) && byStepId.get(own(event.payload, 'stepId'))) || NONE;
}

/** The event as the first reader that claims it keeps it, or null. */
export function readLocalFact(event: unknown): AssistantRunEvent | null {
  for (const read of readersOf(event)) {
    const kept = read(event);
    if (kept) return kept;
  }
  return null;
}
