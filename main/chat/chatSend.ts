/**
 * Turns a message into a run at Core, and sees to it that every run is followed or stopped.
 *
 * A message comes from the window (`handleChatSend`), from the last process (`resumeUnsent`) or from the phone (`deliver`).
 * From there on it goes one way: it takes its turn in the conversation (`handleChatSendInContext`), its files go up
 * (`prepare`), and the run is asked for (`start`). Where nobody can tell whether Core has that, it is stopped
 * (`stopUnconfirmedRun`), and the message comes back.
 */
import { randomUUID } from 'node:crypto';
import { AssistantAttachmentValidationError } from '../../core-adapter/attachments/attachmentDrafts.ts';
import { ANSWERED } from '../../core-adapter/conversation-facts/progress/waitingUser.ts';
import { coreReconnectDelayMs } from '../../core-adapter/core-access/coreReconnect.ts';
import { createdRunFacts, personalTaskCreateTransport } from '../../core-adapter/knowledge/personalTasks.ts';
import type {
  AssistantRunCancelTarget,
  AssistantRunInFlightRegistry,
  AttachmentReference,
} from '../../core-adapter/run-stream/inFlightRuns.ts';
import {
  readAssistantRunIntentReceipt,
  readAssistantRunRoutineConfirmation,
} from '../../core-adapter/run-stream/runCreateFields.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { BoundedMap } from '../../shared/boundedMap.ts';
import { type Clock, pause } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { like } from '../../shared/reading/values.ts';
import type { ChatSendAnswer } from '../../window-contract/requests/chat.ts';
import {
  createSendFailureLogSink,
  logAttachmentSendRegistered,
  logAttachmentSendRejection,
  logChatSendFailure,
  realAttachmentCount,
} from '../attachments/attachmentSendLog.ts';
import { folderChipPaths } from '../attachments/folderChips.ts';
import type { PrepareAttachments, PreparedMessage } from '../attachments/sendAttachments.ts';
import type { ConversationScopes } from '../shared/core-requests/chatRequests.ts';
import { type AskBff, durableRunError } from '../shared/core-requests/chatRequests.ts';
import { OWN_PAUSE_CODE } from '../shared/core-requests/fetchJson.ts';
import { retryAtOf } from '../shared/core-requests/userRequests.ts';
import { logger } from '../shared/platform/logger.ts';
import { neverSent, noteFound } from '../shared/platform/lostAnswers.ts';
import { createAttachmentRegistration } from './attachmentRegistration.ts';
import {
  AUTHENTICATION_CHANGED,
  AuthenticationChanged,
  type HeldConversation,
  type HeldConversations,
} from './heldConversations.ts';
import type { RunCancel } from './runCancel.ts';
import {
  buildDesktopAssistantRunCreateBody,
  type RunCreateBody,
  RunCreateHttpError,
  settleRunCreateFailure,
} from './runCreateBody.ts';
import type { RunStarter } from './runStarts.ts';
import type { RunStreamRelay } from './runStreamRelay.ts';
import { failedAnswer, stoppedAnswer, UNREACHABLE, unclearAnswer } from './sendAnswers.ts';
import type { UnsentMessage, UnsentMessages } from './unsent.ts';

export interface ChatSendOptions {
  started: RunStarter;
  held: HeldConversations;
  relay: Pick<RunStreamRelay, 'reduceCreateResponse' | 'reconnectCanonicalAssistantRun'>;
  cancel: RunCancel;
  attempts: AssistantRunInFlightRegistry;
  unsent: Pick<UnsentMessages, 'keep' | 'letGo' | 'messages'>;
  askBff: AskBff;
  scopes: ConversationScopes;
  userToken(): string;
  /** The person is leaving, and all answers are being stopped. */
  isLeaving(): boolean;
  ownerKey(): string;
  prepareAttachments: PrepareAttachments;
  /** Adds this computer's word that the message was sent here. */
  attestOrigin(body: RunCreateBody, newlyRegisteredRefs: readonly AttachmentReference[]): JsonRecord;
  /** What the conversation's work sends on chat channels carries its id. */
  inConversation<T>(sessionId: string, work: () => T): T;
  nudgeDeviceQueue(): void;
  /** Where the run works, when its project or a folder of the message is bound on this computer. */
  runTargetFor(of: { projectId: unknown; folders: readonly string[] }): JsonRecord | null;
  /** The documents on this computer that the run may read. */
  documentsOf(conversationId: string): string[];
  /** Takes the lines about messages that did not become a run. */
  sendFailures?(line: string): void;
  clock: Clock;
  log: Log;
}

const logSendFailure = createSendFailureLogSink(logger);

const OPEN: ChatSendAnswer = { success: false, isOpen: true };
const STANDALONE = '__standalone__';
const CREATE_TIMEOUT_MS = 30_000;
/** How soon a message that waits for its conversation looks whether it may go. */
const LOOK_AGAIN_MS = 500;
/** A request that nobody answered may still be on its way through Core. */
const SECOND_LOOK_MS = 2_000;
const readMessageId = like(ID_FORMS.runId);
const readAgentId = like(ID_FORMS.namedAgentId);

/** Another message or a run has the conversation: it will be free again. */
const TAKEN: ReadonlySet<unknown> = new Set(['replaced', 'assistant_conversation_run_active']);
/** Core has the message from an earlier time. */
const KNOWN_MESSAGE = /_idempotency_conflict$/;
/** Whether the same request may well be answered later. */
const isPassing = (error: unknown) =>
  !(error instanceof RunCreateHttpError) || error.status >= 500 || [408, 425, 429].includes(error.status);

/** All that differs between those who send. */
interface Sender {
  /** Nobody waits who could send the message again: while Core gives no clear answer, it is asked again. */
  isPatient: boolean;
  /** Keeps the message itself, and asks for the same run again, whatever came in between: only the person stops it. */
  comesBack: boolean;
}
const WINDOW: Sender = { isPatient: false, comesBack: false };
/** What the last process left on its way. */
const RESUMED: Sender = { isPatient: true, comesBack: false };
/** What was written on the phone, and waited for this computer. */
const QUEUE: Sender = { isPatient: true, comesBack: true };

/** A message on its way. */
interface Sending {
  message: UnsentMessage;
  by: Sender;
  conversation: HeldConversation;
  token: string;
  target: AssistantRunCancelTarget;
  /** Aborts with a stop, a newer message, or the end of the conversation. */
  givenUp: AbortSignal;
}

/** What a page sends, with the ids that it keeps however often Core is asked. */
export function newMessage(text: unknown, sessionId: string, attachments: unknown, options: unknown): UnsentMessage {
  const choices = isRecord(options) ? options : {};
  return {
    sessionId,
    text: String(text ?? ''),
    attachments: Array.isArray(attachments) ? attachments : [],
    choices,
    clientMessageId: readMessageId(own(choices, 'clientMessageId')) ?? randomUUID(),
    runId: randomUUID(),
    assistantMessageId: randomUUID(),
  };
}

export type ChatSend = ReturnType<typeof createChatSend>;

export function createChatSend(options: ChatSendOptions) {
  const { held, relay, cancel, attempts, askBff, scopes, userToken, ownerKey, clock, log } = options;
  const { sendFailures = logSendFailure } = options;
  const activeChatRequests = new Map<string, AbortController>();
  /** Messages on their way, by id. */
  const underWay = new Map<string, { answer: Promise<ChatSendAnswer>; isAwaited: boolean }>();
  /** Of the newest messages: a page that asks too late hears the same. */
  const outcomes = new BoundedMap<string, ChatSendAnswer>(50);

  /** A message is sent once at a time, whoever asks for it. */
  function once(clientMessageId: string, send: () => Promise<ChatSendAnswer>): Promise<ChatSendAnswer> {
    const known = underWay.get(clientMessageId);
    if (known) {
      known.isAwaited = true;
      return known.answer;
    }
    const answer = (async () => {
      try {
        const outcome = await send();
        outcomes.set(clientMessageId, outcome);
        return outcome;
      } finally {
        underWay.delete(clientMessageId);
      }
    })();
    underWay.set(clientMessageId, { answer, isAwaited: false });
    return answer;
  }

  let isOver = false;
  async function handleChatSend(
    text: unknown,
    conversationId: unknown,
    attachments?: unknown,
    choices?: unknown,
  ): Promise<ChatSendAnswer> {
    const sessionId = typeof conversationId === 'string' ? conversationId.trim() : '';
    const message = newMessage(text, sessionId, attachments, choices);
    const id = message.clientMessageId;
    const send = () => options.inConversation(sessionId, () => handleChatSendInContext(message, WINDOW));
    const answer = await (own(message.choices, 'isUnderWay') === true ? outcomeOf(id) : once(id, send));
    // The next process sends it: in the field of a page that lives a moment longer, it would be there twice.
    return isOver && !answer.success ? new Promise(() => {}) : answer;
  }

  /** Sends nothing: the page that asks has only the text of the message. */
  async function outcomeOf(id: string): Promise<ChatSendAnswer> {
    const answer = await knownOutcomeOf(id);
    // Whoever asks is back since: Core may have the message, or gets it still.
    return answer.errorCode === AUTHENTICATION_CHANGED ? OPEN : answer;
  }
  async function knownOutcomeOf(id: string): Promise<ChatSendAnswer> {
    const sending = underWay.get(id);
    if (sending) {
      sending.isAwaited = true;
      return sending.answer;
    }
    const left = options.unsent.messages().find(one => one.clientMessageId === id);
    if (!left?.refusal) return (!left && outcomes.get(id)) || OPEN;
    // From now on it is the page's: the text is in its field.
    options.unsent.letGo(id);
    return { ...left.refusal, success: false };
  }

  /** Of what no page sends. */
  const begin = (message: UnsentMessage, by: Sender) =>
    options.started(() => options.inConversation(message.sessionId, () => handleChatSendInContext(message, by)));

  /** Sends what was on its way when the last process ended, in each conversation one after another. */
  function resumeUnsent(): void {
    const last = new Map<string, Promise<unknown>>();
    for (const left of options.unsent.messages()) {
      // Only the device queue knows when those of the phone may go.
      if (left.origin !== undefined) continue;
      const { clientMessageId, sessionId } = left;
      const before = last.get(sessionId);
      const answer = once(clientMessageId, async () => {
        await before;
        return begin(left, RESUMED);
      });
      last.set(
        sessionId,
        answer.catch(error => log.warn(`A message that was left is not sent: ${messageOf(error)}`)),
      );
    }
  }

  /** A message is being sent, or answered as far as this computer knows. */
  const isBusy = (sessionId: string): boolean =>
    activeChatRequests.has(sessionId) || (held.find(sessionId)?.state?.pendingRunIds.length ?? 0) > 0;

  function isAsking(sessionId: string): boolean {
    const { pendingRunIds = [], waitingUserByRunId } = held.find(sessionId)?.state ?? {};
    return pendingRunIds.some(id => ANSWERED.has(waitingUserByRunId?.get(id)?.reason ?? ''));
  }

  /**
   * Sends a message that the caller keeps until this answers. It takes the place of no other: while the conversation is
   * busy it waits, and whoever asks for the same message meanwhile gets the same answer: then `isAwaited`.
   */
  async function deliver(message: UnsentMessage): Promise<{ answer: ChatSendAnswer; isAwaited: boolean }> {
    const { clientMessageId: id } = message;
    const sent = deliverOnce(message);
    const sending = underWay.get(id);
    return { answer: await sent, isAwaited: sending?.isAwaited === true };
  }

  const deliverOnce = (message: UnsentMessage): Promise<ChatSendAnswer> =>
    once(message.clientMessageId, async () => {
      const { sessionId } = message;
      const { ended } = held.of(sessionId);
      const wait = patience(ended);
      for (;;) {
        while (isBusy(sessionId) && !ended.aborted) {
          // It would be taken for the answer, or keep the answer waiting.
          if (isAsking(sessionId)) return failedAnswer('replaced', 'A question came before this message was sent.');
          await pause(clock, LOOK_AGAIN_MS, ended);
        }
        if (ended.aborted) return stoppedAnswer(ended);
        const answer = await begin(message, QUEUE);
        if (answer.success || !TAKEN.has(answer.errorCode) || !(await wait())) return answer;
      }
    });

  /** One send at a time for a conversation: a newer one takes the place of one that Core does not have yet. */
  async function handleChatSendInContext(message: UnsentMessage, by: Sender): Promise<ChatSendAnswer> {
    const key = message.sessionId || STANDALONE;
    activeChatRequests.get(key)?.abort('replaced');
    const controller = new AbortController();
    activeChatRequests.set(key, controller);
    try {
      if (message.sessionId === '') return { success: false, error: 'A VeskBrell conversation is required.' };
      return await handleCanonicalAssistantRunSend(message, controller.signal, by);
    } finally {
      if (activeChatRequests.get(key) === controller) activeChatRequests.delete(key);
      options.nudgeDeviceQueue();
    }
  }

  /**
   * Answers once Core has the run. Until the request for it is out, the signal and a stop end the send. `run:create` begins
   * here: it takes no turn, and nobody's place.
   */
  async function handleCanonicalAssistantRunSend(
    message: UnsentMessage,
    signal: AbortSignal,
    by = WINDOW,
  ): Promise<ChatSendAnswer> {
    const { sessionId, runId, clientMessageId } = message;
    const conversation = held.of(sessionId);
    const { ended } = conversation;
    // What waited for an answer that was just stopped must not begin the next one.
    while (options.isLeaving() && !ended.aborted) await pause(clock, LOOK_AGAIN_MS, ended);
    if (ended.aborted) return stoppedAnswer(ended);
    const token = userToken();
    if (token === '') return failedAnswer('auth_required', 'Sign in before sending a message.');
    const target = { sessionId, runId, clientMessageId, ownerKey: ownerKey() };
    const { stopped, done } = cancel.prepare(sessionId);
    const givenUp = AbortSignal.any([signal, stopped, ended]);
    const sending = { message, by, conversation, token, target, givenUp };
    const letGo = by.comesBack ? () => {} : options.unsent.keep(message);
    try {
      const wait = patience(givenUp);
      let prepared = await prepare(sending);
      while (by.isPatient && 'success' in prepared && prepared.errorCode === UNREACHABLE && (await wait())) {
        prepared = await prepare(sending);
      }
      if ('success' in prepared) return prepared;
      if (!givenUp.aborted) return await start(sending, prepared);
      giveBack(token, { ...target, newlyRegisteredRefs: [...prepared.newlyRegisteredRefs] });
      return stoppedAnswer(givenUp);
    } finally {
      letGo();
      done();
    }
  }

  /** Takes to Core what has to be there before the run. */
  async function prepare({ message, token, target, givenUp }: Sending): Promise<PreparedMessage | ChatSendAnswer> {
    const { sessionId, clientMessageId, text: content, attachments } = message;
    const sent = { conversationId: sessionId, clientMessageId, attachments: realAttachmentCount(attachments) };
    const registration = createAttachmentRegistration({
      askBff,
      scopes,
      token,
      sessionId,
      signal: givenUp,
      rejected: rejection => logAttachmentSendRejection('core', { ...sent, ...rejection }, sendFailures),
    });
    const { register, chunks } = registration;
    try {
      const given = { conversationId: sessionId, clientMessageId, content, attachments, register };
      const prepared = await options.prepareAttachments(given);
      if (sent.attachments > 0 || chunks() > 0) {
        const newlyRegistered = prepared.newlyRegisteredRefs.length;
        const facts = { ...sent, newlyRegistered, references: prepared.refs.length, chunks: chunks() };
        logAttachmentSendRegistered(facts, log.info);
      }
      return prepared;
    } catch (error) {
      const facts = isRecord(error) ? error : {};
      const registered = own(facts, 'newlyRegisteredRefs');
      if (Array.isArray(registered)) giveBack(token, { ...target, newlyRegisteredRefs: registered });
      if (givenUp.aborted) return stoppedAnswer(givenUp);
      if (neverSent(own(facts, 'cause') ?? error)) return unclearAnswer(error);
      const code = own(facts, 'code');
      const issues = own(facts, 'issues');
      if (error instanceof AssistantAttachmentValidationError) {
        const codes = error.issues.map(issue => issue.code);
        logAttachmentSendRejection('drafts', { ...sent, issues: codes }, sendFailures);
      } else {
        logChatSendFailure('attachments', { ...sent, chunks: chunks(), code, error }, sendFailures);
      }
      if (registration.isUnheard()) return unclearAnswer(error);
      return {
        ...failedAnswer(typeof code === 'string' ? code : 'attachment_failed', messageOf(error)),
        ...registration.refusal,
        ...(Array.isArray(issues) && { issues }),
      };
    }
  }

  /** Takes back from Core what it was given for a run that will never be. */
  function giveBack(token: string, target: AssistantRunCancelTarget) {
    const { runId } = target;
    const failedTo = () => log.warn('Attachments of an unsent message are still at Core.', { runId });
    cancel.discard(token, target).catch(failedTo);
  }

  /** From here on nobody takes the send back. Whoever wants the run stopped waits until Core has it, and stops it then. */
  async function start(given: Sending, prepared: PreparedMessage): Promise<ChatSendAnswer> {
    const { message, by, givenUp } = given;
    const { sessionId, runId, clientMessageId, assistantMessageId, choices } = message;
    const { userText, refs, attachments, newlyRegisteredRefs } = prepared;
    const sending = { ...given, target: { ...given.target, newlyRegisteredRefs: [...newlyRegisteredRefs] } };
    attempts.begin(sending.target);
    const place = { projectId: own(choices, 'projectId'), folders: folderChipPaths(message.attachments) };
    const body = buildDesktopAssistantRunCreateBody({
      ...choices,
      runTarget: own(choices, 'runTarget') ?? options.runTargetFor(place),
      deviceLocalRefIds: options.documentsOf(sessionId),
      conversationId: sessionId,
      runId,
      clientMessageId,
      assistantMessageId,
      userText,
      attachments: refs,
    });
    const withFiles = (answer: ChatSendAnswer) =>
      answer.success ? { ...answer, attachments: [...attachments] } : answer;
    let sent: JsonRecord = body;
    try {
      sent = options.attestOrigin(body, newlyRegisteredRefs);
      return withFiles(await cancel.create(runId, createAtLast(sending, sent)));
    } catch (error) {
      // Its sender asks for this run again, and follows it then.
      if (by.comesBack && givenUp.aborted && givenUp.reason !== 'stopped') return stoppedAnswer(givenUp);
      return withFiles(await stopUnconfirmedRun(sending, sent, error));
    }
  }

  /** Waits, longer each time, until it is worth trying again. False once nobody wants that any more. */
  function patience(signal: AbortSignal): () => Promise<boolean> {
    const since = clock.now();
    let attempt = 1;
    return async () => {
      await pause(clock, coreReconnectDelayMs(++attempt, { outageMs: clock.now() - since }), signal);
      return !signal.aborted;
    };
  }

  async function createAtLast(sending: Sending, body: JsonRecord): Promise<ChatSendAnswer> {
    const wait = patience(sending.givenUp);
    for (;;) {
      try {
        return await create(sending, body);
      } catch (error) {
        if (!sending.by.isPatient) throw error;
        if (error instanceof RunCreateHttpError && KNOWN_MESSAGE.test(error.code ?? '')) return { success: true };
        if (!isPassing(error) || !(await wait())) throw error;
      }
    }
  }

  async function create({ message, conversation, token }: Sending, body: JsonRecord): Promise<ChatSendAnswer> {
    const { sessionId, runId, clientMessageId, choices } = message;
    // The agent that keeps it in view as a task of the person; an ordinary message has none.
    const taskOf = readAgentId(own(choices, 'personalAgentId')) ?? null;
    const asked = personalTaskCreateTransport(body, taskOf);
    const answer = await askBff(asked.path, {
      token,
      body: asked.body,
      scopeOf: sessionId,
      timeoutMs: CREATE_TIMEOUT_MS,
      method: 'POST',
    });
    const { ok, status } = answer;
    const data = ok ? createdRunFacts(answer.data) : answer.data;
    const acknowledge = () => attempts.acknowledge(sessionId, runId);
    if (!ok) {
      const settlement = settleRunCreateFailure({
        status,
        data,
        sent: body,
        acknowledge,
        fallbackMessage: () => durableRunError(data, status),
        log: refusal => log.info('Core refused a run.', { runId, ...refusal }),
      });
      if (!settlement.refused) throw Object.assign(settlement.error, retryAtOf(answer, clock.now()));
      const routineConfirmation = readAssistantRunRoutineConfirmation(data);
      return { success: false, ...settlement.failure, ...(routineConfirmation && { routineConfirmation }) };
    }
    // The same message sent again brings the run that it had.
    const run = isRecord(data) && isRecord(data['run']) ? data['run'] : {};
    const startedId = typeof run['runId'] === 'string' ? run['runId'] : runId;
    relay.reduceCreateResponse(conversation, startedId, data);
    acknowledge();
    relay
      .reconnectCanonicalAssistantRun(conversation, startedId, clientMessageId, token)
      .catch(() => log.warn('A run is not followed any more.', { runId: startedId }));
    const intent = readAssistantRunIntentReceipt(data);
    return { success: true, runId: startedId, ...(intent && { intent }) };
  }

  /** Core may have the run, or get it still. It is stopped, since nobody could follow it, unless it has already ended. */
  async function stopUnconfirmedRun(sending: Sending, body: JsonRecord, error: unknown): Promise<ChatSendAnswer> {
    const { by, conversation, token, target } = sending;
    const { ended } = conversation;
    /** Who has signed out may be back by now, and still has the chat. */
    const isDeleted = ended.aborted && !(ended.reason instanceof AuthenticationChanged);
    const answer = ended.aborted ? stoppedAnswer(ended) : unclearAnswer(error);
    log.warn('Creating a run failed.', { runId: target.runId, code: answer.errorCode });
    // Of a patient sender this is only the last try: Core may have it from an earlier one.
    const isOwnPause = error instanceof RunCreateHttpError && error.code === OWN_PAUSE_CODE;
    if ((neverSent(error) || isOwnPause) && !by.isPatient) {
      giveBack(token, target);
      return answer;
    }
    try {
      const stop = (of: AssistantRunCancelTarget) =>
        cancel.reconcileInFlightAssistantRun(conversation, token, of, 'create_failed');
      const { found, wasOver } = await stop(target);
      // Told as never sent, it would be written and done a second time.
      if (wasOver && !ended.aborted) {
        const again = await create(sending, body).catch(() => null);
        return again?.success ? again : { success: true, runId: target.runId };
      }
      const told = (isAtCore: boolean) => {
        noteFound();
        return isAtCore && !isDeleted ? { ...answer, wasStopped: true } : answer;
      };
      // Only a request without any answer may still be on its way there.
      if (found || error instanceof RunCreateHttpError) return told(found);
      const { newlyRegisteredRefs: _, ...bare } = target;
      attempts.begin(bare);
      await pause(clock, SECOND_LOOK_MS);
      return told((await stop(bare)).found);
    } catch {
      log.warn('A run that may exist at Core could not be stopped yet.', { runId: target.runId });
      void cancel.stopWhenPossible(conversation, token, target);
      return { ...answer, unsettled: true };
    }
  }

  return {
    handleChatSend,
    handleCanonicalAssistantRunSend,
    resumeUnsent,
    deliver,
    isBusy,
    destroy(): void {
      isOver = true;
      for (const controller of activeChatRequests.values()) controller.abort('destroy');
      activeChatRequests.clear();
      attempts.clear();
    },
  };
}
