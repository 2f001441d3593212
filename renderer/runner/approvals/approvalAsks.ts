/** The Runner's questions, as cards on the message field of the chat whose work asks. */
import { browserCategoryText } from '../../../core-adapter/run-step-facts/browser/browserTexts.ts';
import {
  offeredTaskScope,
  outsideRootRememberRule,
} from '../../../core-contracts/runner/approvals/approvalDecision.ts';
import {
  approvalNeedsAcknowledgement,
  vpnTakeoverTyped,
} from '../../../core-contracts/runner/approvals/approvalKinds.ts';
import type { LocalApprovalRequest } from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import type { PermissionRule } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { OperationResult } from '../../../window-contract/requests/runner/operation.ts';
import type { ApprovalDecisionAsked } from '../../../window-contract/requests/runner/runner.ts';
import { CardIcon, TerminalIcon } from '../../design/icons.tsx';
import { operationAnswer } from '../../page/operation.ts';
import type { Ask, AskChoice } from '../../page/slots.ts';
import { ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import type { Language } from '../../state/settings.ts';
import { both } from '../../words/joined.ts';
import type { Text } from '../../words/useWords.ts';
import { actWords, choiceWords, notTaken, questionWords, refusalWords, ruleText, scopeText } from './approvalWords.ts';
import type { RunChats } from './runChats.ts';

export interface Question {
  request: LocalApprovalRequest;
  since: number;
  /** What the person ticked and typed in the card. */
  isAcknowledged: boolean;
  secret: string;
  /** Of what the card shows: another one is never approved in its place. */
  reviewDigest: string | null;
  /** Another number: the card reads its review again. */
  round: number;
  /** The tab that it is about. It stays so, also where the person takes the page meanwhile. */
  tabId: string | null;
}

/** Where things happen on this computer; null where that isn't known. */
export interface Places {
  folder(rootId: string): Promise<string | null>;
  /** The tab in which a run waits for the person's yes. */
  tab(runId: string): Promise<string | null>;
  host(tabId: string): string | null;
  onHosts(changed: () => void): () => void;
}

export interface ApprovalAsksOptions {
  api: Pick<WindowApi, 'localRunner'>;
  chats: Pick<RunChats, 'chatOf' | 'onLearned'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  places: Places;
  say(text: Text): string;
  Fields: NonNullable<Ask['Fields']>;
  clock: Clock;
}

/** The rule that “Always allow” keeps, where the Runner suggests one. */
export const rememberedRule = (request: LocalApprovalRequest): PermissionRule | null => {
  if (approvalNeedsAcknowledgement(request.kind)) return null;
  return request.kind === 'write_outside_root' ? outsideRootRememberRule(request) : request.suggestedRule;
};

/** Whether the person types the answer into the card. */
export const isTyped = ({ kind, vpn }: LocalApprovalRequest): boolean =>
  kind === 'ssh_credential' || (kind === 'vpn_takeover' && vpnTakeoverTyped(vpn?.takeover ?? null));

const LONG_HOST = 60;
/** Whose site it is stands at its end. What anybody may put before that isn't to be read in its place. */
const shownHost = (host: string) => (host.length > LONG_HOST ? host.replace(/^.+(?=(?:\.[^.]+){3}$)/, '…') : host);

/** What the act is and, where that is known, its place. */
function headOf(request: LocalApprovalRequest, place: string | null): Pick<Ask, 'question' | 'what' | 'icon'> {
  const { kind, outsideRootAction, category } = request;
  const act = kind === 'command' ? kind : (category ?? 'other');
  const asked = kind === 'write_outside_root' && outsideRootAction === 'trash' ? 'trash' : kind;
  const what = category && browserCategoryText(category);
  return {
    question: place === null ? questionWords[asked] : actWords[act].question(place),
    ...(what && { what }),
    ...(kind === 'command' && { icon: TerminalIcon }),
    ...(category === 'payment' && { icon: CardIcon }),
  };
}

export function createApprovalAsks({ api, chats, asks, places, say, Fields, clock }: ApprovalAsksOptions) {
  const { localRunner } = api;
  const store = createStore<{ byId: ReadonlyMap<string, Question> }>({ byId: new Map() });
  let turn = 0;

  function change(id: string, changes: Partial<Question> | null) {
    store.set(({ byId }) => {
      const next = new Map(byId);
      const held = byId.get(id);
      if (changes === null) next.delete(id);
      else if (held) next.set(id, { ...held, ...changes });
      return { byId: next };
    });
  }

  async function told(
    id: string,
    request: Promise<OperationResult<unknown>>,
    otherwise?: Text,
  ): Promise<Refusal | null> {
    const answer = await ask(operationAnswer(request));
    const isLoaded = load();
    if (!isRefusal(answer)) return null;
    // Where the question is over by now, the card can't tell why this didn't count.
    await isLoaded;
    if (answer.code === 'approval_review_stale') {
      change(id, { reviewDigest: null, round: (store.get().byId.get(id)?.round ?? 0) + 1 });
    }
    return inWords(answer, otherwise);
  }
  function inWords(refusal: Refusal, otherwise?: Text): Refusal {
    const words = refusalWords[refusal.code ?? ''] ?? otherwise;
    return words ? { ...refusal, error: say(words) } : refusal;
  }

  function choicesOf(request: LocalApprovalRequest): AskChoice[] {
    const { approvalId: id, kind, vpn, siteGrantOffer, suggestedFolderSetting } = request;
    const decide = (verb: Text, decision: Partial<ApprovalDecisionAsked>): AskChoice => ({
      verb,
      async run() {
        const { isAcknowledged = false, reviewDigest = null } = store.get().byId.get(id) ?? {};
        if (approvalNeedsAcknowledgement(kind) && !isAcknowledged) {
          return inWords({ success: false, code: 'acknowledgement_missing' });
        }
        const facts = { approve: true, acknowledged: isAcknowledged, reviewDigest };
        return told(id, localRunner.decideApproval(id, { ...facts, ...decision }));
      },
    });
    const no: AskChoice = {
      verb: choiceWords.dontAllow,
      run: () => told(id, localRunner.decideApproval(id, { approve: false })),
    };
    if (isTyped(request)) {
      const provide = kind === 'ssh_credential' ? localRunner.provideSshSecret : localRunner.provideVpnSecret;
      const secret = () => store.get().byId.get(id)?.secret ?? '';
      return [{ verb: choiceWords.send, kind: 'primary', run: () => told(id, provide(id, secret()), notTaken) }, no];
    }
    // Its card has the button that opens what it asks for.
    if (kind === 'vpn_takeover' && vpn?.takeover) return [no];

    const remember = rememberedRule(request);
    const scope = offeredTaskScope(request);
    const isForLong = kind === 'task_scope_grant' || kind === 'run_unsandboxed_grant';
    const choices: AskChoice[] = [
      { ...decide(isForLong ? choiceWords.allow : choiceWords.allowOnce, {}), kind: 'primary' },
      no,
    ];
    const allowMore = (choice: AskChoice, rule: (language: Language) => string) =>
      void choices.push({ ...choice, rule: both(rule) });
    if (remember) allowMore(decide(choiceWords.always, { remember }), language => ruleText(remember, language));
    if (scope) allowMore(decide(choiceWords.forTask, { grantScope: true }), language => scopeText(scope, language));
    if (siteGrantOffer) {
      const { site, category } = siteGrantOffer;
      allowMore(
        decide(choiceWords.site, { grantSite: true }),
        language => `${site} · ${browserCategoryText(category)?.[language] ?? category}`,
      );
    }
    if (suggestedFolderSetting) {
      const run = () => told(id, localRunner.rememberPackageRegistries(id));
      allowMore({ verb: choiceWords.registries, run }, () => suggestedFolderSetting.hosts.join(', '));
    }
    return choices;
  }

  async function show(question: Question) {
    const { request, since } = question;
    const { approvalId, runId, subject } = request;
    const chat = await chats.chatOf(request);
    const place = await placeOf(request);
    if (!store.get().byId.has(approvalId)) return;
    const words = { ...headOf(request, place), subject };
    asks.put({ id: approvalId, runId, chat, since, ...words, choices: choicesOf(request), Fields });
  }
  async function placeOf({ approvalId, kind, rootId, runId }: LocalApprovalRequest): Promise<string | null> {
    if (kind === 'command' && rootId !== null) return places.folder(rootId);
    if (kind !== 'browser_action' || runId === null) return null;
    const tabId = store.get().byId.get(approvalId)?.tabId ?? (await places.tab(runId));
    change(approvalId, { tabId });
    const host = tabId === null ? null : places.host(tabId);
    return host && shownHost(host);
  }

  async function load(): Promise<void> {
    const mine = ++turn;
    const waiting = await ask(localRunner.listApprovals());
    if (mine !== turn || isRefusal(waiting)) return;
    const { byId } = store.get();
    const ids = new Set(waiting.map(({ approvalId }) => approvalId));
    for (const id of byId.keys()) {
      if (ids.has(id)) continue;
      change(id, null);
      asks.drop(id);
    }
    const fresh = waiting.filter(({ approvalId }) => !byId.has(approvalId));
    if (fresh.length === 0) return;
    const blank = { since: clock.now(), isAcknowledged: false, secret: '', reviewDigest: null, round: 0, tabId: null };
    const added = fresh.map(request => ({ ...blank, request }));
    store.set(held => ({ byId: new Map([...held.byId, ...added.map(one => [one.request.approvalId, one] as const)]) }));
    for (const question of added) void show(question);
  }

  const subscriptions = () => [
    localRunner.onApprovalRequest(() => void load()),
    places.onHosts(() => {
      for (const one of store.get().byId.values()) if (one.request.kind === 'browser_action') void show(one);
    }),
    chats.onLearned(runId => {
      for (const question of store.get().byId.values()) if (question.request.runId === runId) void show(question);
    }),
  ];

  return {
    get: store.get,
    subscribe: store.subscribe,
    change: (id: string, changes: Partial<Pick<Question, 'isAcknowledged' | 'secret' | 'reviewDigest'>>) =>
      change(id, changes),
    load,
    start(): () => void {
      const stops = subscriptions();
      return () => {
        for (const stop of stops) stop();
      };
    },
  };
}
