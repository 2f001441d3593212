/** Chats as one piece of the hub: their runs, messages and conversations, and what the pages read beside them. */
import { accountIdOf } from '../../core-adapter/account/userRecord.ts';
import type { Fetch } from '../../core-adapter/core-access/clientContractFetch.ts';
import { coreActivity } from '../../core-adapter/core-access/coreActivity.ts';
import { productContextBindingKey } from '../../core-adapter/core-access/productContext.ts';
import type { AssistantRunEvent } from '../../core-adapter/fact-forms/observation.ts';
import { AssistantRunInFlightRegistry } from '../../core-adapter/run-stream/inFlightRuns.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { createListeners } from '../../shared/listeners.ts';
import type { Log } from '../../shared/log.ts';
import type { ProductContextHolder } from '../account/session/productContext.ts';
import { createCommandBus } from '../approvals/commandBus.ts';
import type { SendGatedApproval } from '../approvals/gatedApprovalSender.ts';
import type { SaveAs } from '../artifacts/saveDestinations.ts';
import { openAttachments } from '../attachments/attachments.ts';
import type { PrepareAttachments } from '../attachments/sendAttachments.ts';
import { type UploadedAttachmentLedger, withChatOriginAttestation } from '../device-node/keys/chatOriginAttestation.ts';
import type { CoreDeviceSigner } from '../device-node/keys/coreDeviceSignatures.ts';
import type { RunStartWhileHidden } from '../device-node/polling/devicePollPause.ts';
import { type ConversationScopes, createChatRequests } from '../shared/core-requests/chatRequests.ts';
import type { KeptScopes } from '../shared/core-requests/conversationScopes.ts';
import type { CoreRequestBases } from '../shared/core-requests/coreAddresses.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import type { UserRequests } from '../shared/core-requests/userRequests.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { createArtifactCards } from './artifactCards.ts';
import { createArtifactConditions } from './artifactConditions.ts';
import { type ChatSendOptions, createChatSend } from './chatSend.ts';
import { createConversationHistory } from './conversationHistory.ts';
import { createConversations } from './conversations.ts';
import type { SendEvent } from './conversationUpdates.ts';
import { createConvertedDocuments } from './convertedDocuments.ts';
import { createDurableRunRequests, fetchBrellAssistantJson, fetchCoreDurableJson } from './durableRunRequests.ts';
import { createDurableRunIpcHandlers, type DurableRunAuthority } from './durableRuns.ts';
import { createHeldConversations } from './heldConversations.ts';
import { createRunCancel } from './runCancel.ts';
import { createRunReads } from './runReads.ts';
import { createRunStarts } from './runStarts.ts';
import { createRunStreamRelay, type RunStreamRelayOptions } from './runStreamRelay.ts';
import { createUnsentMessages } from './unsent.ts';
import { createWindowBridges } from './windowBridges.ts';

export interface ChatOptions {
  /** Of the chats alone. */
  store: Pick<KeyValueStore, 'get' | 'set' | 'delete'>;
  bases: CoreRequestBases;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  userRequests: Pick<UserRequests, 'bffUserJsonRequest'>;
  /** Who is signed in. The token is empty when nobody is. */
  session: { token(): string; user(): unknown; readonly signOutInFlight: boolean };
  productContext: Pick<ProductContextHolder, 'currentProductContext' | 'productContextFacts'>;
  lifetime: { readonly generation: number; onIdentityTransition(listener: () => void): unknown };
  sendToRenderer: SendEvent;
  inConversation<T>(sessionId: string, work: () => T): T;
  /** Kept while a run that began behind a hidden window needs this computer. */
  hiddenStart: RunStartWhileHidden;
  /** Hidden or minimised. */
  windowHidden?(): boolean;
  activity?: Pick<typeof coreActivity, 'note'>;
  signer: Pick<CoreDeviceSigner, 'chatOrigin'>;
  uploadedAttachments: Pick<UploadedAttachmentLedger, 'has'>;
  sendGatedApproval: SendGatedApproval;
  log: { hub: Log; durableRun: Log };

  prepareAttachments?: PrepareAttachments;
  // What other services hand in; without them nothing of it happens.
  scopes?: ConversationScopes & { keepIn(kept: KeptScopes): void };
  observeRunEvent?(sessionId: string, event: AssistantRunEvent): void;
  runLeft?(sessionId: string, runId: string): void;
  nudgeDeviceQueue?(): void;
  onRunStop?(runId: string): void;
  runTargetFor?: ChatSendOptions['runTargetFor'];
  documentsOf?: ChatSendOptions['documentsOf'];
  saveAs?: SaveAs;
  onWake?: RunStreamRelayOptions['onWake'];
  clock?: Clock;
  fetch?: Fetch;
}

const NO_SCOPES = { headersFor: () => ({}), noteObjects() {}, keepIn() {} };

/** What is begun under one of these keys is never settled under another. */
const assistantRunOwnerKey = (user: unknown, contextId: string | null | undefined): string =>
  `${accountIdOf(user) || 'unknown'}\0${contextId?.trim() || 'unbound'}`;

export type Chat = ReturnType<typeof openChat>;

export function openChat(options: ChatOptions) {
  const { bases, fetchJson, userRequests, session, productContext, lifetime, hiddenStart } = options;
  const { scopes = NO_SCOPES, observeRunEvent = () => {}, runLeft = () => {}, nudgeDeviceQueue = () => {} } = options;
  const { clock = systemClock, log, sendToRenderer: send, fetch } = options;
  const { windowHidden = () => false, activity = coreActivity } = options;
  const userToken = session.token;
  const attachments = openAttachments({
    bffBaseUrl: bases.bff,
    fetchJson,
    userToken,
    clock,
    store: options.store,
    ...(fetch && { fetch }),
  });
  const { prepareAttachments = attachments.prepare } = options;
  lifetime.onIdentityTransition(attachments.clear);
  const conversationDeletedListeners = createListeners<[sessionId: string]>();
  const attempts = new AssistantRunInFlightRegistry();
  const held = createHeldConversations({ send, clock });
  lifetime.onIdentityTransition(held.forgetAll);

  const currentAssistantRunOwnerKey = () =>
    assistantRunOwnerKey(session.user(), productContext.currentProductContext()?.contextId);
  /** A message that was sent before the context was known is the same user's. */
  const ownerKeys = () => [...new Set([currentAssistantRunOwnerKey(), assistantRunOwnerKey(session.user(), null)])];

  const unsent = createUnsentMessages({
    store: options.store,
    account: () => (userToken() === '' ? '' : accountIdOf(session.user()) || 'unknown'),
    clock,
  });
  scopes.keepIn({ store: options.store, account: () => accountIdOf(session.user()) });
  const askBff = createChatRequests({ fetchJson, baseUrl: bases.bff, scopes });
  const askGateway = createChatRequests({ fetchJson, baseUrl: bases.gateway, scopes });
  const relay = createRunStreamRelay({
    held,
    scopes,
    hiddenStart,
    observeRunEvent,
    runLeft(sessionId, runId) {
      runLeft(sessionId, runId);
      // What waited for its end can go.
      nudgeDeviceQueue();
    },
    clock,
    bffBaseUrl: bases.bff,
    productContextFacts: productContext.productContextFacts,
    artifactCards: createArtifactCards({ askBff, clock, log: log.hub }),
    log: log.hub,
    ...(options.onWake && { onWake: options.onWake }),
    ...(fetch && { fetch }),
  });
  const cancel = createRunCancel({
    held,
    relay,
    askBff,
    attempts,
    userToken,
    ownerKeys,
    store: options.store,
    account: unsent.account,
    clock,
    log: log.hub,
    ...(options.onRunStop && { onStop: options.onRunStop }),
  });
  const started = createRunStarts({ held, hiddenStart, windowHidden, activity });
  const sending = createChatSend({
    started,
    held,
    relay,
    cancel,
    attempts,
    unsent,
    askBff,
    scopes,
    userToken,
    isLeaving: () => session.signOutInFlight,
    nudgeDeviceQueue,
    clock,
    prepareAttachments,
    attestOrigin: (body, newlyRegisteredRefs) =>
      withChatOriginAttestation({
        body,
        newlyRegisteredRefs,
        ownerKey: currentAssistantRunOwnerKey(),
        signer: options.signer,
        path: runRoutes.create.path(),
        ledger: options.uploadedAttachments,
      }),
    ownerKey: currentAssistantRunOwnerKey,
    inConversation: options.inConversation,
    runTargetFor: options.runTargetFor ?? (() => null),
    documentsOf: options.documentsOf ?? (() => []),
    log: log.hub,
  });

  function resume() {
    sending.resumeUnsent();
    cancel.resumeStops();
  }
  // Whoever signs in is known once this is over.
  lifetime.onIdentityTransition(() => queueMicrotask(resume));

  function captureDurableRunAuthority(): DurableRunAuthority | null {
    const token = userToken();
    const context = productContext.currentProductContext();
    const productBinding = context && productContextBindingKey(context);
    return token === '' ? null : { token, lifetime: lifetime.generation, productBinding };
  }

  const durableRuns = createDurableRunIpcHandlers({
    captureAuthority: captureDurableRunAuthority,
    fetchAssistantJson: fetchBrellAssistantJson(askBff),
    findSessionIdForRun: runId => held.ofRun(runId)?.sessionId ?? null,
    reconnectAfterSeqForRun: runId => held.ofRun(runId)?.state?.runs.get(runId)?.reconnectAfterSeq ?? null,
    reduceRunFacts(sessionId, action, runId) {
      const conversation = held.of(sessionId);
      // A page that was loaded anew lacks events that are held here already.
      if (action.type === 'eventsPage') conversation.updates.run(runId);
      relay.reduceAssistantRunFacts(conversation, action);
    },
    reduceCancelResponse: (sessionId, runId, body) =>
      relay.reduceCancelResponse(held.of(sessionId), runId, body, log.durableRun),
    ...(options.onRunStop && { onStop: options.onRunStop }),
  });

  return {
    held,
    hiddenStart,
    started,
    activity,
    cancel,
    sending,
    unsent,
    durableRuns,
    runRequests: createDurableRunRequests({
      fetchCoreDurableJson: fetchCoreDurableJson(askGateway),
      send: sending,
      userToken,
    }),
    conversations: createConversations({
      held,
      cancel,
      attempts,
      askBff,
      userToken,
      ownerKeys,
      send,
      conversationDeleted: conversationDeletedListeners.tell,
    }),
    history: createConversationHistory({
      held,
      relay,
      unsent,
      askBff,
      userToken,
      send,
      uploaded: attachments.uploaded,
      log: log.hub,
    }),
    artifactConditions: createArtifactConditions({
      held,
      askBff,
      userToken,
      reduce: relay.reduceAssistantRunFacts,
      log: log.hub,
    }),
    convertedDocuments: createConvertedDocuments({
      held,
      askBff,
      scopes,
      saveAs: options.saveAs ?? (async () => null),
      core: { baseUrl: bases.bff, token: userToken, ...(fetch && { fetch }) },
    }),
    runReads: createRunReads(userRequests),
    bridges: createWindowBridges({ ...userRequests, fetchJson, gatewayBaseUrl: bases.gateway, userToken }),
    commandBus: createCommandBus({ ...options, userToken, gatewayBaseUrl: bases.gateway }),
    agentTaskRunFacts: relay.agentTaskRunFacts,
    attachments,
    ownerKey: currentAssistantRunOwnerKey,
    /** Called in the order in which they came, once Core has deleted the conversation. */
    onConversationDeleted: conversationDeletedListeners.add,
    /** Somebody else works here now, or somewhere else. */
    forgetRuns: held.forgetAll,
    /** What the last process left on its way goes on. */
    start: resume,
    stop(): void {
      unsent.close();
      sending.destroy();
      held.forgetAll();
    },
  };
}
