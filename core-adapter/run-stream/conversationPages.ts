/** Takes the pages of a conversation into the state: the newest messages with their runs, and older ones. */
import { AssistantRunV1 } from '../../core-contracts/assistant-run/answers.ts';
import {
  AssistantConversationHistoryV1,
  AssistantConversationHydrateV1,
  type AssistantConversationMessageV1,
  AssistantConversationRouteDecisionV1,
} from '../../core-contracts/conversations/pages.ts';
import { withFields } from '../../shared/json.ts';
import { ShapeError } from '../../shared/reading/pinned.ts';
import { isRecord, type JsonRecord, type Reader } from '../../shared/reading/read.ts';
import { AssistantArtifactTransportError } from '../artifacts/assistantArtifactTransport.ts';
import {
  mergeAssistantArtifactReferencedSnapshot,
  restoreConversationMessageProjectPlacements,
  withConversationArtifacts,
  withholdConversationMessageProjectPlacements,
} from '../artifacts/runArtifacts.ts';
import {
  restoreConversationMessageAttachmentDetails,
  withholdConversationMessageAttachmentDetails,
} from '../conversation-facts/messages/assistantRunMessageAttachments.ts';
import {
  restoreConversationMessageOrigins,
  withholdConversationMessageOrigins,
} from '../conversation-facts/messages/assistantRunMessageOrigin.ts';
import {
  restoreConversationMessageVeskFacts,
  withholdConversationMessageVeskFacts,
} from '../conversation-facts/messages/assistantRunMessageVesk.ts';
import {
  restoreConversationMessageProvenance,
  withholdConversationMessageProvenance,
} from '../conversation-facts/messages/contentProvenance.ts';
import { AssistantRunStateConflictError, isAssistantRunContractFailure } from '../fact-forms/assistantRunErrors.ts';
import { parsePinnedForwardCompatible, safeParsePinnedForwardCompatible } from '../fact-forms/pinnedParse.ts';
import {
  restoreConversationDocumentRouteDecisions,
  withholdConversationDocumentRouteDecisions,
} from '../run-step-facts/additiveRoutes.ts';
import { checkArtifactCard, hasLater, withArtifacts, withRouteDecision } from './durableEvents.ts';
import { restoreSnapshotActivity, type SnapshotFacts, withholdRunFacts } from './snapshotFacts.ts';
import { type AssistantRunRelation, withholdAssistantRunRelation } from './state/assistantRunRelation.ts';
import { applySnapshot } from './state/runSnapshots.ts';
import type { AssistantRunMessage, AssistantRunState } from './state/runState.ts';

const conflict = (message: string) => new AssistantRunStateConflictError(message);

interface ParsedPage {
  conversationId: string;
  messages: readonly AssistantConversationMessageV1[];
  runs?: readonly AssistantRunV1[];
  routeDecisions?: readonly AssistantConversationRouteDecisionV1[];
  hasMoreMessages: boolean;
  beforeConversationSeq: number | null;
  limit: number;
}

/** Takes off each run what its pinned record does not know. */
function withholdRuns(body: unknown) {
  const facts: SnapshotFacts[] = [];
  const relations = new Map<unknown, AssistantRunRelation | null>();
  if (!isRecord(body) || !Array.isArray(body.runs)) return { body, facts, relations };
  const runs = body.runs.map(sent => {
    if (!isRecord(sent)) return sent;
    const withheld = withholdRunFacts(sent);
    const { run, relation } = withholdAssistantRunRelation(withheld.run);
    facts.push(withheld.facts);
    relations.set(run.runId, relation);
    return run;
  });
  return { body: { ...body, runs }, facts, relations };
}

/**
 * What was said has to read. How a run stands, or what was decided for it, may be new to this build: that is left out, and
 * must not hide the whole conversation.
 */
function parsePage<Page extends ParsedPage>(shape: Reader<Page>, body: unknown, label: string) {
  const unread = new Set<unknown>();
  try {
    return { page: parsePinnedForwardCompatible(shape, body, label), unread };
  } catch (error) {
    if (!(error instanceof ShapeError) || !isRecord(body)) throw error;
    const known = (sent: unknown, one: Reader<unknown>) =>
      Array.isArray(sent) ? sent.filter(value => safeParsePinnedForwardCompatible(one, value).success) : undefined;
    const runs = known(body['runs'], AssistantRunV1);
    const routeDecisions = known(body['routeDecisions'], AssistantConversationRouteDecisionV1);
    for (const run of Array.isArray(body['runs']) ? body['runs'] : []) {
      if (isRecord(run) && !runs?.includes(run)) unread.add(run['runId']);
    }
    const { runs: _, routeDecisions: __, ...rest } = body;
    const readable = { ...rest, ...(runs && { runs }), ...(routeDecisions && { routeDecisions }) };
    return { page: parsePinnedForwardCompatible(shape, readable, label), unread };
  }
}

/** Reads a page by its pinned shape, and puts back what a newer Core adds to its messages, runs and decisions. */
function readPage<Page extends ParsedPage>(shape: Reader<Page>, sent: unknown, label: string) {
  const { artifactPage, referencedArtifacts, ...rest } = isRecord(sent) ? sent : ({} as JsonRecord);
  const provenance = withholdConversationMessageProvenance(isRecord(sent) ? rest : sent);
  const attachments = withholdConversationMessageAttachmentDetails(provenance.body);
  const vesk = withholdConversationMessageVeskFacts(attachments.body);
  const origins = withholdConversationMessageOrigins(vesk.body);
  const placements = withholdConversationMessageProjectPlacements(origins.body);
  const decisions = withholdConversationDocumentRouteDecisions(placements.body);
  const runs = withholdRuns(decisions.body);
  const { page, unread } = parsePage(shape, runs.body, label);

  let messages = restoreConversationMessageProvenance(page.messages, provenance);
  messages = restoreConversationMessageAttachmentDetails(messages, attachments.detailsByMessageId);
  messages = restoreConversationMessageVeskFacts(messages, vesk);
  messages = restoreConversationMessageOrigins(messages, origins);
  messages = restoreConversationMessageProjectPlacements(messages, placements.placementsByMessageId);
  const { documentDecisionsByRunId } = decisions;
  return {
    page,
    messages,
    routeDecisions: restoreConversationDocumentRouteDecisions(page.routeDecisions ?? [], documentDecisionsByRunId),
    artifacts: { artifactPage, referencedArtifacts },
    runFacts: runs.facts.filter(({ runId }) => !unread.has(runId)),
    unread,
    relations: runs.relations,
    /** Somebody else wrote it, or it shows what somebody else made: it need not be the question or reply of a run. */
    isFromElsewhere: ({ messageId }: AssistantConversationMessageV1) =>
      origins.originsByMessageId.has(messageId) || origins.sharesByMessageId.has(messageId),
  };
}

/** Core's rules about a page, which the cursor relies on. */
function checkPage({ conversationId }: AssistantRunState, page: ParsedPage) {
  const { messages, limit, hasMoreMessages, beforeConversationSeq: before } = page;
  if (page.conversationId !== conversationId) throw conflict('Assistant messages belong to another conversation.');
  if (messages.length > limit) throw conflict('Assistant message page holds more messages than its limit.');
  const rises = messages.every(
    ({ conversationSeq }, at) => at === 0 || conversationSeq > messages[at - 1]!.conversationSeq,
  );
  if (!rises) throw conflict('Assistant message page must be in strictly ascending order.');
  const first = messages[0]?.conversationSeq;
  const isExclusive = hasMoreMessages ? before !== null && (first === undefined || before <= first) : true;
  if (!isExclusive) throw conflict('Assistant message page has no exclusive cursor.');
}

/** Whether the message is the question or the reply of its run. */
function isOfRun({ messageId, role }: AssistantConversationMessageV1, run: AssistantRunV1): boolean {
  if (role === 'user') return messageId === run.clientMessageId;
  return role !== 'assistant' || messageId === run.assistantMessageId;
}

const seqOf = ({ conversationSeq }: AssistantRunMessage): number =>
  typeof conversationSeq === 'number' ? conversationSeq : Number.POSITIVE_INFINITY;

/** The messages in Core's order; those that Core has not placed yet stand at the end. */
function withMessages(
  state: AssistantRunState,
  messages: readonly AssistantRunMessage[],
  merge: (held: AssistantRunMessage, sent: AssistantRunMessage) => AssistantRunMessage,
): AssistantRunState {
  const byId = new Map(state.messages.map(message => [message.messageId, message]));
  for (const message of messages) {
    const held = byId.get(message.messageId);
    byId.set(message.messageId, held ? merge(held, message) : message);
  }
  const merged = [...byId.values()].sort((left, right) => {
    const [a, b] = [seqOf(left), seqOf(right)];
    return a === b ? 0 : a - b;
  });
  const isSame = merged.length === state.messages.length && merged.every((one, at) => one === state.messages[at]);
  return isSame ? state : { ...state, messages: merged };
}

type Cursor = AssistantRunState['historyCursor'];
const placeOf = ({ hasMoreMessages, beforeConversationSeq }: Cursor) =>
  hasMoreMessages ? (beforeConversationSeq ?? Number.POSITIVE_INFINITY) : -1;

/** The cursor of the oldest page that joins what is held: a page that is read twice does not take it back. */
function withCursor(state: AssistantRunState, { messages, hasMoreMessages, ...page }: ParsedPage): AssistantRunState {
  const { historyCursor: held } = state;
  const beforeConversationSeq = hasMoreMessages ? page.beforeConversationSeq : null;
  const first = messages[0]?.conversationSeq ?? 0;
  const joins = state.messages.some(message => Number.isFinite(seqOf(message)) && seqOf(message) >= first);
  const next = { beforeConversationSeq, hasMoreMessages };
  const isKept = joins && placeOf(held) <= placeOf(next);
  return isKept || withFields<Cursor>(held, next) === held ? state : { ...state, historyCursor: next };
}

function withRuns(
  state: AssistantRunState,
  { page, relations, runFacts, routeDecisions }: ReturnType<typeof readPage>,
) {
  let next = state;
  for (const run of page.runs ?? []) next = applySnapshot(next, run, relations.get(run.runId));
  for (const facts of runFacts) {
    // Only an answer about one run says by leaving a wait out that there is none.
    const waitingUser = facts.waitingUser === 'absent' ? null : facts.waitingUser;
    const hasUi = facts.uiComponents?.length || facts.uiComponentStates?.length;
    next = restoreSnapshotActivity(next, {
      ...facts,
      waitingUser,
      ...(!hasUi && { uiComponents: null, uiComponentStates: null }),
    });
  }
  const runIds = new Set(page.runs?.map(run => run.runId));
  for (const { runId, ...decision } of routeDecisions) {
    if (runIds.has(runId)) next = withRouteDecision(next, runId, decision);
  }
  return next;
}

const isUnreadable = (error: unknown) =>
  error instanceof ShapeError || error instanceof AssistantArtifactTransportError;

/** The versions that the cards of a page name. Where one does not read, each counts for itself, and its message has no card. */
function withPageArtifacts(
  state: AssistantRunState,
  sent: { artifactPage?: unknown; referencedArtifacts?: unknown },
  messages: readonly AssistantRunMessage[],
): AssistantRunState {
  try {
    const next = withArtifacts(state, held => withConversationArtifacts(held, sent));
    for (const { artifactCard } of messages) checkArtifactCard(next, artifactCard);
    return next;
  } catch (error) {
    if (!isUnreadable(error)) throw error;
  }
  const { artifactPage, referencedArtifacts } = sent;
  const listed = isRecord(artifactPage) ? artifactPage['artifacts'] : [];
  return [listed, referencedArtifacts].reduce<AssistantRunState>(withOlderArtifacts, state);
}

/** The newest messages of the conversation, as they are read when it is opened. */
export function applyHydrateResponse(state: AssistantRunState, body: unknown): AssistantRunState {
  const read = readPage(AssistantConversationHydrateV1, body, 'hydrate');
  const { page, messages } = read;
  checkPage(state, page);
  const runs = new Map(page.runs.map(run => [run.runId, run]));
  for (const message of page.messages) {
    const run = runs.get(message.runId ?? '');
    if (!read.isFromElsewhere(message) && !read.unread.has(message.runId) && !(run && isOfRun(message, run))) {
      throw conflict('Assistant message does not belong to a run of its page.');
    }
  }

  let next = withPageArtifacts(state, read.artifacts, messages);
  next = withCursor(next, page);
  next = withRuns(next, read);
  next = withMessages(next, messages, (held, sent) => {
    // The page may have been written before a reply that arrived live.
    const run = runs.get(sent.runId ?? '');
    const here = next.runs.get(sent.runId ?? '');
    const isNewerHere = run && here && hasLater(here.events, 'assistant_content_done', run.lastSeq);
    return isNewerHere && sent.role === 'assistant' ? held : withFields(held, sent);
  });
  const autoTitle = page.autoTitle ?? null;
  return withFields<AssistantRunState>(next, { autoTitle });
}

/** A version that does not read leaves its message without a card: it must not hide everything that is older. */
function withOlderArtifacts(state: AssistantRunState, sent: unknown): AssistantRunState {
  let next = state;
  for (const snapshot of Array.isArray(sent) ? sent : []) {
    try {
      next = withArtifacts(next, held => mergeAssistantArtifactReferencedSnapshot(held, snapshot));
    } catch (error) {
      if (!isAssistantRunContractFailure(error)) throw error;
    }
  }
  return next;
}

/** A page of older messages. What is held already stays as it is. */
export function applyHistoryResponse(state: AssistantRunState, body: unknown): AssistantRunState {
  const read = readPage(AssistantConversationHistoryV1, body, 'history');
  const { page, messages } = read;
  checkPage(state, page);
  const runs = new Map(page.runs?.map(run => [run.runId, run]));
  for (const message of page.messages) {
    const run = runs.get(message.runId ?? '');
    if (run && !read.isFromElsewhere(message) && !isOfRun(message, run)) {
      throw conflict('Assistant message does not belong to its run.');
    }
  }
  const next = withOlderArtifacts(state, read.artifacts.referencedArtifacts);
  return withMessages(withRuns(withCursor(next, page), read), messages, held => held);
}
