/** What a run itself says that it waits for: its card on the message field, in every chat that answers. */
import {
  type AssistantRunCloudParseQuestion,
  assistantAttachmentCloudParseConsentRequest,
  readAssistantRunCloudParseConsentRequired,
} from '../../../core-adapter/conversation-facts/context/cloudParseConsent.ts';
import {
  ANSWERED,
  type AssistantRunWaitingUser,
} from '../../../core-adapter/conversation-facts/progress/waitingUser.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import {
  type AssistantRunBrowserBindingCard,
  browserPlaneBffPath,
  readAssistantRunBrowserPlanePayload,
  readBrowserPlaneStateResponse,
} from '../../../core-adapter/run-step-facts/browser/browserPlane.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { Ask } from '../../page/slots.ts';
import { ask, asOftenAsNeeded, isRefusal, type Refusal, settled } from '../../state/bridge.ts';
import type { Text } from '../../words/useWords.ts';
import { chatWords } from './chatWords.ts';

/** What the person can do about it, where Core leaves that open. */
function hintOf({ reason }: AssistantRunWaitingUser, isHere: boolean): Text {
  if (reason === 'browser_takeover') return isHere ? chatWords.waitBrowser : '';
  if (reason === 'cloud_parse_consent') return chatWords.waitParse;
  if (reason === 'desktop_handoff' || reason === 'desktop_user_operating') return chatWords.waitDesktop;
  return ANSWERED.has(reason) ? chatWords.waitAnswer : chatWords.waitApproval;
}

const LOGIN_WORDS = { bind_desktop: chatWords.loginHere, continue_in_cloud: chatWords.loginNot };

const LOGIN = 'login';
interface LoginQuestion {
  card: AssistantRunBrowserBindingCard;
  words: Text;
  since: number;
}
/** Null once the run has gone on in one browser or the other, and undefined where nothing is said of that. */
function loginIn(events: readonly AssistantRunEvent[]): LoginQuestion | null | undefined {
  const planes = events.flatMap(({ createdAt, payload }) => {
    const plane = readAssistantRunBrowserPlanePayload(payload);
    return plane ? [{ ...plane, since: Date.parse(createdAt) }] : [];
  });
  const { bindingCard: card = null, detail: words, since } = planes.at(-1) ?? {};
  if (planes.length === 0) return undefined;
  return card && { card, words: words!, since: since! };
}
/** A run that waits for anything else wants that answered first. */
const LOGIN_WAITS: ReadonlySet<string | undefined> = new Set([undefined, 'browser_takeover', 'desktop_handoff']);

const parseQuestionsIn = (events: readonly AssistantRunEvent[], afterSeq: number) =>
  events.flatMap(({ seq, payload }) =>
    seq > afterSeq ? (readAssistantRunCloudParseConsentRequired(payload) ?? []) : [],
  );
const nobodyReads = ({ fileName }: AssistantRunCloudParseQuestion): Text => ({
  zh: chatWords.parseWhich.zh(fileName),
  en: chatWords.parseWhich.en(fileName),
});
/** Then this computer may be able to read it, where none could. */
const NOBODY_READS: ReadonlySet<string> = new Set(['no_device', 'device_offline']);

export interface RunAsksOptions {
  api: Pick<WindowApi, 'on' | 'core' | 'documentAttachment' | 'localRunner'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  browser: {
    /** The person is to do something there: their input takes nothing over. False where it is another browser. */
    handOff(conversationId: string): Promise<boolean>;
    handBack(conversationId: string): Promise<Refusal | null>;
  };
  /** What the assistant has said last: a question that stands there is not said twice. */
  saidIn(conversationId: string, runId: string): string;
}

interface Waiting {
  conversationId: string;
  wait: AssistantRunWaitingUser | null;
  login: LoginQuestion | null;
  /** Of each document, until it is decided. */
  parse: readonly AssistantRunCloudParseQuestion[];
  /** The browser that it waits for is that of this computer. */
  isHere: boolean;
}

export function createRunAsks({ api, asks, saidIn, browser }: RunAsksOptions) {
  const runs = new Map<string, Waiting>();
  /** Up to where the events of a run were looked through for questions about documents, where it has asked any. */
  const heard = new Map<string, number>();

  /** Where a page asks for a login, which only a browser on this computer can have. */
  const loginChoices = ({ options, decisionPath, runId }: AssistantRunBrowserBindingCard): Ask['choices'] =>
    options.map(choice => ({
      verb: LOGIN_WORDS[choice],
      ...(choice === 'bind_desktop' && { kind: 'primary' as const }),
      async run() {
        const path = browserPlaneBffPath(decisionPath);
        if (!path) return { success: false };
        /** Another device of the person may have answered first: then this answer counts only where it says the same. */
        const counts = async () => {
          const state = await ask(api.core.localRunnerRelayRequest(path));
          if (isRefusal(state)) return null;
          const first = readBrowserPlaneStateResponse(state.payload)?.choice;
          if (!first) return undefined;
          const held = runs.get(runId);
          if (held) show(runId, { conversationId: held.conversationId, login: null });
          return first.choice === choice;
        };
        const isOwn = await counts();
        if (typeof isOwn === 'boolean') return isOwn ? null : { success: false };
        const answer = await settled(
          api.core.localRunnerRelayRequest(path, { method: 'POST', body: { choice } }),
          async () => {
            const isDone = await counts();
            return isDone === undefined ? false : isDone;
          },
        );
        return isRefusal(answer) ? answer : null;
      },
    }));

  /** Whether a document may be read in the cloud, where no device of the person can do it. */
  function parseChoices(runId: string, question: AssistantRunCloudParseQuestion): Ask['choices'] {
    const { attachmentId, conversationId, format, consent, deviceReason } = question;
    const isOther = (one: AssistantRunCloudParseQuestion) => one.attachmentId !== attachmentId;
    /** The same run may ask about more of them. */
    function settle(isLeft: (one: AssistantRunCloudParseQuestion) => boolean): null {
      const held = runs.get(runId);
      if (held) show(runId, { conversationId: held.conversationId, parse: held.parse.filter(isLeft) });
      return null;
    }
    const decide = (decision: 'granted' | 'declined', sameFormat: boolean) => async () => {
      const asked = assistantAttachmentCloudParseConsentRequest(question, decision, sameFormat);
      if (!asked) return { success: false as const };
      const answer = await asOftenAsNeeded(() =>
        api.documentAttachment.cloudParseConsent({ attachmentId, body: asked.body }),
      );
      if (isRefusal(answer)) return answer;
      return settle(one => isOther(one) && !(sameFormat && one.format === format));
    };
    async function readHere(): Promise<Refusal | null> {
      const status = await ask(api.localRunner.getStatus());
      if (isRefusal(status)) return status;
      const nodeId = status.device?.nodeId ?? '';
      const answer = await asOftenAsNeeded(() => api.documentAttachment.chooseReader({ conversationId, nodeId }));
      // Core then has this computer read what it waits for. // assumed
      return isRefusal(answer) ? answer : settle(() => false);
    }
    const isForAll = consent.scopes.includes('conversation_same_format');
    return [
      { verb: chatWords.parseThis, kind: 'primary', run: decide('granted', false) },
      ...(isForAll ? [{ verb: chatWords.parseSame, run: decide('granted', true) }] : []),
      ...(NOBODY_READS.has(deviceReason) ? [{ verb: chatWords.parseHere, run: readHere }] : []),
      { verb: chatWords.parseNot, run: decide('declined', false) },
    ];
  }

  function show(runId: string, change: Partial<Waiting> & Pick<Waiting, 'conversationId'>) {
    const before = runs.get(runId)?.wait?.reason;
    const held = { wait: null, login: null, parse: [], isHere: false, ...runs.get(runId), ...change };
    runs.set(runId, held);
    const { conversationId, wait, parse, isHere } = held;
    const login = LOGIN_WAITS.has(wait?.reason) ? held.login : null;
    if (wait?.reason === 'browser_takeover' && before !== 'browser_takeover') {
      void browser.handOff(conversationId).then(isHere => {
        if (runs.has(runId)) show(runId, { conversationId, isHere });
      });
    }
    const id = `run:${runId}`;
    if (!wait) {
      if (!login) return asks.drop(id);
      const { card, words: question, since } = login;
      return asks.put({ id, of: LOGIN, chat: conversationId, since, question, choices: loginChoices(card) });
    }
    const asked = wait.localizedDetail;
    const said = saidIn(conversationId, runId);
    const isSaid = asked ? [asked.zh, asked.en].some(words => said.includes(words)) : ANSWERED.has(wait.reason);
    const document = parse.find(({ attachmentId }) => wait.attachmentIds.includes(attachmentId));
    // All are decided: Core goes on in a moment.
    if (wait.reason === 'cloud_parse_consent' && !document && heard.has(runId)) return asks.drop(id);
    asks.put({
      id,
      of: login ? LOGIN : `${wait.reason} ${wait.since} ${document?.attachmentId}`,
      chat: conversationId,
      since: Date.parse(wait.since),
      question: asked ?? document?.localizedDetail ?? chatWords.waiting,
      isInAnswer: isSaid,
      isInWords: ANSWERED.has(wait.reason),
      ...(!login && { about: document ? nobodyReads(document) : hintOf(wait, isHere) }),
      choices: login
        ? loginChoices(login.card)
        : document
          ? parseChoices(runId, document)
          : wait.reason === 'browser_takeover' && isHere
            ? [{ verb: chatWords.goOn, kind: 'primary', run: () => browser.handBack(conversationId) }]
            : [],
    });
  }

  const subscriptions = () => [
    api.on('chat:turnLive', ({ sessionId, runId, waitingUser }) => {
      if (waitingUser !== undefined) show(runId, { conversationId: sessionId, wait: waitingUser });
    }),
    api.on('runtime:run', ({ sessionId, runId, run }) => {
      if (!run.pending) {
        heard.delete(runId);
        if (runs.delete(runId)) asks.drop(`run:${runId}`);
        return;
      }
      // After a start the wait is told before the words with which the answer asks.
      if (runs.get(runId)?.wait) show(runId, { conversationId: sessionId });
      const login = loginIn(run.events ?? []);
      if (login !== undefined) show(runId, { conversationId: sessionId, login });
      const asked = parseQuestionsIn(run.events ?? [], heard.get(runId) ?? 0);
      if (asked.length === 0) return;
      heard.set(runId, run.events!.at(-1)!.seq);
      const isAgain = ({ attachmentId }: AssistantRunCloudParseQuestion) =>
        asked.some(one => one.attachmentId === attachmentId);
      const before = (runs.get(runId)?.parse ?? []).filter(one => !isAgain(one));
      show(runId, { conversationId: sessionId, parse: [...before, ...asked] });
    }),
  ];
  return {
    /** Of a run that the main process does not follow: null where it waits for nobody. */
    tell(conversationId: string, runId: string, wait: AssistantRunWaitingUser | null): void {
      if (wait || runs.has(runId)) show(runId, { conversationId, wait });
    },
    start(): () => void {
      const stops = subscriptions();
      return () => {
        for (const stop of stops) stop();
      };
    },
  };
}
