/** What the person adds while an answer is being worked on. */
import {
  orchestratorInterjectionsPath,
  orchestratorInterjectPath,
} from '../../../core-adapter/tasks/orchestratorRoutes.ts';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import { readable, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { OngoingWork } from '../../page/slots.ts';
import { ask, isRefusal, isUnclear } from '../../state/bridge.ts';
import { composerState, runningIn } from './chatState.ts';
import type { ChatsStore } from './chats.ts';
import type { Drafts, Message } from './drafts.ts';

type Words = Pick<Message, 'id' | 'text'>;

export interface InterjectionsOptions {
  api: Pick<WindowApi, 'on' | 'core'>;
  chats: Pick<ChatsStore, 'of'>;
  drafts: Drafts;
  /** Where it is told. */
  ongoing: { put(one: OngoingWork): void; drop(id: string): void };
  clock?: Clock;
}

interface Added {
  id: string;
  /** Whether Core has taken it. */
  isTaken: Promise<boolean>;
}

const readAdded = record({
  interjections: readable(record({ clientMessageId: text(512), state: text(64) })),
}); // assumed
const LATE = 'pending';

const TRIES = 3;
const AGAIN_MS = 2_000;

export function createInterjections({ api, chats, drafts, ongoing, clock = systemClock }: InterjectionsOptions) {
  /** By conversation, until its answer is there. As long they are kept as drafts, too: this page may end sooner. */
  const added = new Map<string, Added[]>();
  let identity = 0;

  /** What became of each, as far as Core tells; null while it can't be asked. */
  async function statesIn(conversationId: string): Promise<ReadonlyMap<string, string> | null> {
    const path = orchestratorInterjectionsPath(conversationId);
    if (path === null) return new Map();
    for (let tries = 1; ; tries++) {
      const answer = await ask(api.core.orchestratorRequest(path));
      const told = isRefusal(answer) ? null : readAdded(answer.payload);
      if (told) return new Map(told.interjections.map(one => [one.clientMessageId, one.state]));
      if (isRefusal(answer) && answer.status === 404) return new Map();
      if (tries === TRIES) return null;
      await pause(clock, AGAIN_MS);
    }
  }

  /** What came too late for the answer is in the message field again, and so is what nobody can tell of. */
  async function giveBack(conversationId: string, messages: readonly Added[]) {
    const by = identity;
    // The answer may end before Core has said that it took one. What it did not take is in the field still.
    const areTaken = await Promise.all(messages.map(one => one.isTaken));
    const taken = messages.filter((_, at) => areTaken[at]);
    for (const { id } of messages) ongoing.drop(`added:${id}`);
    if (taken.length === 0) return;
    const states = await statesIn(conversationId);
    if (by !== identity) return;
    // Each comes back before what stands there: the last one first.
    for (const { id } of taken.toReversed()) {
      if (!states || states.get(id) === LATE) drafts.giveBack(conversationId, id);
      else drafts.sent(conversationId, id);
    }
  }

  function settle(conversationId: string) {
    const messages = added.get(conversationId);
    added.delete(conversationId);
    if (messages) void giveBack(conversationId, messages);
  }
  api.on('runtime:run', ({ sessionId, run }) => void (run.pending || settle(sessionId)));

  function note(conversationId: string, one: Added) {
    const others = (added.get(conversationId) ?? []).filter(({ id }) => id !== one.id);
    added.set(conversationId, [...others, one]);
  }
  function tell(conversationId: string, { id, text: said }: Words) {
    const short = said.length > 80 ? `${said.slice(0, 80)}…` : said;
    const words = { zh: `已补充：${short}`, en: `Added: ${short}` };
    ongoing.put({ id: `added:${id}`, chat: conversationId, words });
  }

  return {
    /** False where Core does not take it: then it waits for the end of the answer, like any message. */
    async add(conversationId: string, message: Words): Promise<boolean> {
      const path = orchestratorInterjectPath(conversationId);
      if (path === null) return false;
      const { id: clientMessageId, text: said } = message;
      const asked = ask(api.core.orchestratorRequest(path, { method: 'POST', body: { text: said, clientMessageId } }));
      const isTaken = asked.then(async answer => {
        if (!isRefusal(answer)) return true;
        // Core may have it though its answer was lost: then it must not be sent a second time.
        return isUnclear(answer) && ((await statesIn(conversationId))?.has(clientMessageId) ?? false);
      });
      note(conversationId, { id: clientMessageId, isTaken });
      if (!(await isTaken)) return false;
      tell(conversationId, message);
      // Core took it, but the answer was over before it was even asked.
      if (composerState(chats.of(conversationId)) === 'ready') settle(conversationId);
      return true;
    },

    /** What the last page left on its way is a message by now, or part of an answer; else it comes back to the field. */
    async settleLeft(conversationId: string, isMessage: (id: string) => boolean): Promise<void> {
      const by = identity;
      await drafts.ready();
      const left = drafts.leftIn(conversationId).filter(({ id }) => !isMessage(id));
      const states = left.length > 0 ? await statesIn(conversationId) : null;
      if (by !== identity) return;
      const goesOn = runningIn(chats.of(conversationId)) !== null;
      // Another reading of the chat may have settled them in the meantime.
      for (const one of drafts.leftIn(conversationId)) {
        if (!goesOn || states?.get(one.id) !== LATE) continue;
        drafts.added(one.id);
        note(conversationId, { id: one.id, isTaken: Promise.resolve(true) });
        tell(conversationId, one);
      }
      await drafts.settle(conversationId, id => isMessage(id) || (states?.get(id) ?? LATE) !== LATE);
    },

    /** Somebody else is signed in, or nobody. */
    reset() {
      identity++;
      added.clear();
    },
  };
}
