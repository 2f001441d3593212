/** Stops runs at Core, also those that Core may only be about to create. */
import { coreReconnectDelayMs } from '../../core-adapter/core-access/coreReconnect.ts';
import { sendAssistantRunCancel } from '../../core-adapter/run-stream/assistantRunClient.ts';
import {
  type AssistantRunCancelSettlement,
  type AssistantRunCancelTarget,
  type AssistantRunInFlightRegistry,
  type AttachmentReference,
  mergeAssistantRunCancelTargets,
  settleAssistantRunCancellations,
} from '../../core-adapter/run-stream/inFlightRuns.ts';
import type { AssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { RUN_CANCEL_REASON, RUN_CANCEL_SOURCE } from '../../core-contracts/run-stream/values.ts';
import { type Clock, pause } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, optional, readable, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { type AskBff, durableRunError, isGone } from '../shared/core-requests/chatRequests.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import type { HeldConversation, HeldConversations } from './heldConversations.ts';
import type { RunStreamRelay } from './runStreamRelay.ts';

const readUnsettled = readable(
  record({
    sessionId: text(),
    runId: text(),
    clientMessageId: text(),
    ownerKey: optional(text()),
    newlyRegisteredRefs: optional(readable(record({ attachmentId: text(), contentHash: text() }))),
  }),
);

export interface RunCancelOptions {
  held: HeldConversations;
  relay: Pick<RunStreamRelay, 'reduceCancelResponse'>;
  askBff: AskBff;
  attempts: AssistantRunInFlightRegistry;
  userToken(): string;
  /** Of whom the attempts are that may be settled now. */
  ownerKeys(): readonly string[];
  store: Pick<KeyValueStore, 'get' | 'set' | 'delete'>;
  /** Empty when nobody is signed in. */
  account(): string;
  /** Hears of it at once: what the run does on this computer ends before Core has been asked. */
  onStop?(runId: string): void;
  clock: Clock;
  log: Log;
}

export interface ReconciledRun {
  /** Null when no state changed. */
  state: AssistantRunState | null;
  /** The run is over, or never was. */
  cancelled: boolean;
  /** Core had it. */
  found: boolean;
  /** It had ended before it could be stopped. */
  wasOver: boolean;
}

/** Attachments of a run that never came to be are still at Core. */
class AttachmentCleanupError extends Error {
  override readonly name = 'AttachmentCleanupError';
  readonly remainingRefs: AttachmentReference[];

  constructor(first: unknown, remainingRefs: AttachmentReference[]) {
    super(first instanceof Error ? first.message : String(first), { cause: first });
    this.remainingRefs = remainingRefs;
  }
}

/** The window's word for where a stop came from, as Core takes it. */
export function chatCancelSource(source: unknown): string {
  const word = typeof source === 'string' && RUN_CANCEL_SOURCE.test(source) ? source : 'stop';
  return (word.startsWith('user') ? word : `user_${word}`).slice(0, 64);
}

export type RunCancel = ReturnType<typeof createRunCancel>;

export function createRunCancel(options: RunCancelOptions) {
  const { held, relay, askBff, attempts, userToken, ownerKeys, clock, log } = options;
  /** Sends that Core has no run of yet. */
  const preparing = new Set<{ sessionId: string; stop: AbortController }>();
  /** Requests that create a run and have no answer yet. */
  const creating = new Map<string, Promise<unknown>>();

  async function cleanupNewAssistantAttachments(
    token: string,
    sessionId: string,
    references: readonly AttachmentReference[],
  ): Promise<void> {
    const remaining: AttachmentReference[] = [];
    let first: unknown;
    for (const reference of references) {
      try {
        const { attachmentId } = reference;
        const path = attachmentRoutes.delete.path({ attachmentId, conversationId: sessionId });
        const answer = await askBff(path, { token, method: 'DELETE' });
        // A deletion whose answer was lost finds nothing the second time.
        if (answer.status !== 204 && !isGone(answer)) throw new Error(durableRunError(answer.data, answer.status));
      } catch (error) {
        first ??= error;
        remaining.push(reference);
      }
    }
    if (remaining.length > 0) throw new AttachmentCleanupError(first, remaining);
  }

  /** Deletes what only this attempt needed. What is left of it stays for a later stop. */
  async function discard(token: string, target: AssistantRunCancelTarget): Promise<void> {
    const { sessionId, runId, newlyRegisteredRefs = [] } = target;
    try {
      await cleanupNewAssistantAttachments(token, sessionId, newlyRegisteredRefs);
    } catch (error) {
      if (error instanceof AttachmentCleanupError) {
        attempts.begin({ ...target, newlyRegisteredRefs: error.remainingRefs });
      }
      throw error;
    }
    attempts.acknowledge(sessionId, runId);
  }

  async function reconcileInFlightAssistantRun(
    conversation: HeldConversation,
    token: string,
    target: AssistantRunCancelTarget,
    source = 'unspecified',
  ): Promise<ReconciledRun> {
    const { sessionId, runId } = target;
    if (token === '') throw new Error('Sign in to stop a running answer.');
    options.onStop?.(runId);
    const path = runRoutes.cancel.path({ runId });
    const ask = () =>
      sendAssistantRunCancel(
        body => askBff(path, { token, method: 'POST', body, scopeOf: sessionId }),
        { reason: RUN_CANCEL_REASON, source },
        clock,
      );
    const create = creating.get(runId);
    let answer = await ask();
    if (isGone(answer) && create) {
      // Core had not got to it yet: a run that comes after this would go on.
      await create;
      answer = await ask();
    }
    const { ok, status, data } = answer;
    if (isGone(answer)) {
      await discard(token, target);
      return { state: null, cancelled: true, found: false, wasOver: false };
    }
    if (!ok) throw new Error(durableRunError(data, status));
    attempts.acknowledge(sessionId, runId);
    const wasOver = isRecord(data) && data['terminalAlready'] === true;
    const facts = { cancelled: wasOver || (isRecord(data) && data['cancelled'] === true), found: true, wasOver };
    if (conversation.ended.aborted) return { state: null, ...facts };
    return { state: relay.reduceCancelResponse(conversation, runId, data), ...facts };
  }

  const pendingOf = ({ sessionId, state }: HeldConversation): AssistantRunCancelTarget[] =>
    (state?.pendingRunIds ?? []).map(runId => ({
      sessionId,
      runId,
      clientMessageId: state?.runs.get(runId)?.clientMessageId || runId,
    }));

  /** The runs of one conversation, or of all. */
  async function handleCancelChat(sessionId: string | null, source?: string): Promise<AssistantRunCancelSettlement> {
    for (const send of preparing) if (sessionId === null || send.sessionId === sessionId) send.stop.abort('stopped');
    const token = userToken();
    const conversations = held.all().filter(one => sessionId === null || one.sessionId === sessionId);
    const inFlight = ownerKeys().flatMap(owner =>
      sessionId === null ? attempts.all(owner) : attempts.forSession(sessionId, owner),
    );
    const targets = mergeAssistantRunCancelTargets(conversations.flatMap(pendingOf), inFlight);
    // Whoever is signed in when their turn comes: these are the conversations that are meant.
    const meant = new Map(targets.map(target => [target.sessionId, held.of(target.sessionId)]));
    return settleAssistantRunCancellations(targets, target =>
      reconcileInFlightAssistantRun(meant.get(target.sessionId)!, token, target, source),
    );
  }

  const unsettledOf = (account: string) => readUnsettled(options.store.get(`unsettled.${account}`)) ?? [];
  /** The next process knows of the run, too. Gives what lets go of it. */
  function keepUnsettled(target: AssistantRunCancelTarget): () => void {
    const account = options.account();
    const keep = (...more: readonly AssistantRunCancelTarget[]) => {
      const all = [...unsettledOf(account).filter(({ runId }) => runId !== target.runId), ...more];
      if (all.length > 0) options.store.set(`unsettled.${account}`, all);
      else options.store.delete(`unsettled.${account}`);
    };
    keep(target);
    return keep;
  }

  /**
   * For a run that Core may have and could not be asked about: tries until it is stopped, or known to be followed. Where this
   * process or the person's session ends before that, `resumeStops` goes on.
   */
  async function stopWhenPossible(conversation: HeldConversation, token: string, target: AssistantRunCancelTarget) {
    const { ended, updates } = conversation;
    const { sessionId, runId } = target;
    if (ended.aborted) return;
    const letGo = keepUnsettled(target);
    const since = clock.now();
    for (let attempt = 2; ; attempt++) {
      await pause(clock, coreReconnectDelayMs(attempt, { outageMs: clock.now() - since }), ended);
      const left = attempts.forSession(sessionId).find(one => one.runId === runId);
      if (ended.aborted) return;
      if (conversation.state?.runs.has(runId)) attempts.acknowledge(sessionId, runId);
      if (!left || conversation.state?.runs.has(runId)) return letGo();
      try {
        await reconcileInFlightAssistantRun(conversation, token, left, 'create_unconfirmed');
        updates.add('chat:error', { sessionId, runId, code: 'run_settled', reconnecting: false });
        return letGo();
      } catch {
        log.debug('A run that may exist at Core could still not be stopped.', { runId, attempt });
      }
    }
  }

  return {
    cleanupNewAssistantAttachments,
    discard,
    reconcileInFlightAssistantRun,
    handleCancelChat,
    stopWhenPossible,
    /** Stops what whoever is signed in was told would be stopped. */
    resumeStops(): void {
      const token = userToken();
      for (const target of token === '' ? [] : unsettledOf(options.account())) {
        attempts.begin(target);
        void stopWhenPossible(held.of(target.sessionId), token, target);
      }
    },
    /** Aborts when somebody stops the conversation's runs. What comes back ends it. */
    prepare(sessionId: string): { stopped: AbortSignal; done(): void } {
      const send = { sessionId, stop: new AbortController() };
      preparing.add(send);
      return { stopped: send.stop.signal, done: () => void preparing.delete(send) };
    },
    /** Until `request` has settled, a run that Core does not know may still come. */
    async create<T>(runId: string, request: Promise<T>): Promise<T> {
      const settled = request.then(
        () => {},
        () => {},
      );
      creating.set(runId, settled);
      try {
        return await request;
      } finally {
        creating.delete(runId);
      }
    },
  };
}
