/** What one chat wants to send to another, asked on the field of the chat that wants it. */
import type { CrossChatConfirmation } from '../../core-adapter/tasks/agentTaskContracts.ts';
import { UnavailableEndpointBackoff } from '../../shared/unavailableEndpointBackoff.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { ConfirmationDecision } from '../../window-contract/requests/agentTasks.ts';
import { ChatIcon } from '../design/icons.tsx';
import { isGone } from '../page/answers.ts';
import { reviewDigestOf } from '../page/approvalReview.ts';
import type { Ask } from '../page/slots.ts';
import { ask, isRefusal, settled } from '../state/bridge.ts';
import { choicesOf, sendTo } from './taskAsks.ts';

export interface CrossChatAsksOptions {
  api: Pick<WindowApi, 'agentTasks' | 'core'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  isSignedIn(): boolean;
  /** A step of a long task wants it: then the card of that task asks. */
  isOfTask(confirmationId: string): boolean;
}

export function createCrossChatAsks({ api, asks, isSignedIn, isOfTask }: CrossChatAsksOptions) {
  const { agentTasks, core } = api;
  const shown = new Set<string>();
  let waiting: readonly CrossChatConfirmation[] = [];
  let turn = 0;
  /** An older Core has none. It may also have been away for a moment, so it is asked again after a while. */
  const route = new UnavailableEndpointBackoff();

  async function pending() {
    const answer = await agentTasks.crossChatConfirmations({ state: 'pending' });
    return 'items' in answer ? answer.items.filter(one => one.state === 'pending') : null;
  }

  function put({
    confirmationId,
    conversationId,
    target,
    preview,
    createdAt,
    rememberable,
    ...one
  }: CrossChatConfirmation) {
    // Read at once: what is approved is what stood there when the card came.
    const digest = one.reviewDigest ?? reviewDigestOf(core, { kind: 'cross_chat', id: confirmationId });
    async function decide(decision: ConfirmationDecision) {
      const reviewDigest = decision.decision === 'approve' ? await digest : null;
      const sent = { ...decision, ...(reviewDigest && { reviewDigest }) };
      const answer = await settled(agentTasks.decideCrossChat(confirmationId, sent), () =>
        isGone(pending, one => one.confirmationId === confirmationId),
      );
      // Somebody may have decided before.
      if (!isRefusal(answer) || answer.status === 409 || answer.status === 404) await load();
      return isRefusal(answer) ? answer : null;
    }
    asks.put({
      id: `send:${confirmationId}`,
      chat: conversationId,
      isWhole: true,
      icon: ChatIcon,
      since: Date.parse(createdAt ?? '') || 0,
      question: sendTo(target.title),
      choices: choicesOf(true, rememberable, decide),
      ...(preview && { about: preview }),
    });
  }

  function show() {
    const own = waiting.filter(one => !isOfTask(one.confirmationId));
    const ids = new Set(own.map(one => one.confirmationId));
    for (const id of shown) {
      if (ids.has(id)) continue;
      shown.delete(id);
      asks.drop(`send:${id}`);
    }
    for (const one of own) {
      // A card that is being read stays as it is.
      if (shown.has(one.confirmationId)) continue;
      shown.add(one.confirmationId);
      put(one);
    }
  }

  async function load(): Promise<void> {
    if (!isSignedIn() || route.check({ scope: null })) return;
    const mine = ++turn;
    const answer = await ask(agentTasks.crossChatConfirmations({ state: 'pending' }));
    if (mine !== turn) return;
    if ('items' in answer) {
      route.record({ ok: true, status: 200 });
      waiting = answer.items.filter(one => one.state === 'pending');
      show();
    } else if (answer.status === 404 || answer.status === 501) route.record({ ok: false, status: answer.status });
  }
  return {
    show,
    load,
  };
}
