/** The stores of the chats, bound to the window's own. */
import { passedSince, systemClock } from '../../../shared/clock.ts';
import { record } from '../../../shared/reading/read.ts';
import { int, text } from '../../../shared/reading/values.ts';
import { asks, ongoingWork } from '../../page/asks.ts';
import { losesOnReload } from '../../page/busy.ts';
import { mayBeSecret } from '../../page/chatField.ts';
import { firstWords, noteFirstWords } from '../../page/firstWords.ts';
import { newChats } from '../../page/newChat.ts';
import { nextIntents } from '../../page/nextIntent.ts';
import { nextTasks } from '../../page/nextTask.ts';
import { offered, onOffered } from '../../page/offered.ts';
import { panes } from '../../page/openView.ts';
import type { AttachmentKind } from '../../page/slots.ts';
import { permissionModes } from '../../permissions/permissionMode.ts';
import { moveSpoken } from '../../speech/voice.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import type { Conversation } from '../../state/conversations.ts';
import { keptValues } from '../../state/kept.ts';
import { createKeptByConversation, NEW_CHAT } from '../../state/keptByConversation.ts';
import { connection, conversations, inSight, onLookAgain, route, session } from '../../state/stores.ts';
import { createAdditions } from './additions.ts';
import { forgetReturn, tellOfReturn } from './cameBack.ts';
import { createChats } from './chats.ts';
import { committedCommentaries } from './commentaries.ts';
import { liveReply } from './liveRun.ts';
import { createModelChoice, readWishes } from './modelChoice.ts';
import { createOutbox } from './outbox.ts';
import { createRunAsks } from './runAsks.ts';

/** The message at the top of the view, and how far it is scrolled out. Nothing is kept of who was at the end. */
export const places = createKeptByConversation({
  name: 'scroll',
  read: record({ key: text(1_024), offset: int() }),
  kept: keptValues,
  clock: systemClock,
});
export const chats = createChats({
  api,
  reached: connection.reached,
  isSending: id => outbox.stateOf(id) === 'sending',
  isBusy: id => outbox.isBusy(id),
  onRead(id) {
    const found = outbox.reading(id);
    return (messages, unsent) => {
      void found(messages, unsent);
      const listed = listedOf(id);
      if (listed) readWith.set(id, newestOf(listed));
      followList();
    };
  },
});

/** A chat has no title before its first answer is done. */
chats.subscribe(() => {
  for (const [id, { messages, hasOlder }] of chats.get()) {
    const first =
      id === NEW_CHAT || hasOlder || firstWords.get().has(id) ? null : messages.find(one => one.role === 'user');
    if (first?.content) noteFirstWords(id, first.content);
  }
});

const listedOf = (id: string) => conversations.get().list?.find(one => one.id === id);
const newestOf = ({ messageCount, lastMessage = '' }: Conversation) => `${messageCount} ${lastMessage}`;
/** What the list told of the newest message when a chat was read. */
const readWith = new Map<string, string>();
const COMPARED = 40;

/** The open chat may go on elsewhere, which the list tells. Core hears that it was seen only once all of it is here. */
function followList() {
  const id = inSight();
  if (id === null || !chats.of(id).isLoaded) return;
  const listed = listedOf(id);
  const { lastMessage = '' } = listed ?? {};
  const isHere = chats.of(id).messages.at(-1)?.content?.startsWith(lastMessage.slice(0, COMPARED));
  if (listed && !isHere && lastMessage !== '' && readWith.get(id) !== newestOf(listed)) void chats.lookAgain();
  else conversations.see(id);
}

/** Who was elsewhere for so long may have deleted the chat there. */
const AWAY_MS = 60_000;
let leftAt = 0;
/** The reading with which a return to the window begins. */
let afterReturn: Promise<void> | null = null;

async function isThere(id: string): Promise<boolean> {
  if (afterReturn) {
    await afterReturn;
    afterReturn = null;
    if (chats.of(id).failure) await conversations.lookUp(id);
  }
  return conversations.get().unlisted.get(id) !== null;
}

const isGone = (id: string) => Boolean(chats.of(id).failure) && conversations.get().unlisted.get(id) === null;

export const wishes = createKeptByConversation({
  name: 'wishes',
  read: readWishes,
  kept: keptValues,
  clock: systemClock,
});
export const modelChoice = createModelChoice(api, wishes);
const inBags = <T>(bags: readonly string[], look: (kind: AttachmentKind, bag: string) => T): T[] =>
  bags.flatMap(bag => offered.attachments.map(kind => look(kind, bag)));
export const outbox = createOutbox({
  api,
  chats,
  conversations,
  additions: createAdditions(api),
  ongoing: ongoingWork,
  isThere,
  lookUp: conversations.lookUp,
  isGone,
  modes: permissionModes,
  isWithheld(place, before) {
    const { route: now } = route.get();
    const isOpen = now.page === 'chat' && (now.conversationId ?? NEW_CHAT) === place;
    return isOpen ? mayBeSecret() : before;
  },
  onMoved(from, to) {
    panes.move(from, to);
    moveSpoken(from, to);
    modelChoice.move(from, to);
    permissionModes.move(from, to);
  },
  onCreated: id => route.moveChat(null, id),
  // Without this the person would be in the chat before, and miss the message.
  onLeftInNew: () => route.openChat(null),
  onReturned: tellOfReturn,
  onTakenBack(id) {
    forgetReturn(id);
    panes.move(id, NEW_CHAT);
    moveSpoken(id, NEW_CHAT);
    permissionModes.move(id, NEW_CHAT);
    route.moveChat(id, null);
    tellOfReturn(NEW_CHAT);
  },
  choose(chatId, bags) {
    const choice = modelChoice.forMessage(chatId);
    const permission = permissionModes.forMessage(chatId);
    const personalAgentId = nextTasks.in(bags) && nextTasks.agentId();
    const asked = nextIntents.in(bags);
    return async id => {
      // An old one that was only just opened.
      const found = conversations.find(id) ? null : conversations.lookUp(id);
      const chosen = await choice(id);
      await found;
      const projectId = conversations.find(id)?.projectId;
      return {
        ...chosen,
        ...permission(id),
        ...(projectId && { projectId }),
        ...(personalAgentId && { personalAgentId }),
        ...(asked && { intent: asked.intent }),
      };
    };
  },
  along: {
    in(bags) {
      const lying = inBags(bags, (kind, bag) => kind.of(bag));
      return {
        count: lying.reduce((sum, { count }) => sum + count, 0),
        isPart: lying.some(one => one.isPart),
        waits: lying.some(one => one.waits),
        stops: lying.some(one => one.stops),
        misses: lying.flatMap(one => one.misses ?? []),
      };
    },
    shown: bags => inBags(bags, (kind, bag) => kind.shown?.(bag) ?? []).flat(),
    bring: (bags, chatId) => Promise.all(inBags(bags, (kind, bag) => kind.bring?.(bag, chatId))),
    async given(bags) {
      const given = await Promise.all(inBags(bags, (kind, bag) => kind.given?.(bag) ?? []));
      return given.includes(null) ? null : given.flatMap(one => one ?? []);
    },
    kept: bags => inBags(bags, (kind, bag) => kind.kept?.(bag).map(file => ({ ...file, bag })) ?? []).flat(),
    drop: (bags, sent) => void inBags(bags, (kind, bag) => kind.drop(bag, sent)),
    isKnown: () => offered.isWhole || offered.hasFailed,
    subscribe: onOffered,
  },
});
outbox.start();
// It would come back to its field, and not go out by itself.
losesOnReload(() => outbox.get().list.some(({ phase }) => phase === 'waits'));

export const runAsks = createRunAsks({
  api,
  asks,
  browser: {
    async handOff(conversationId) {
      const answer = await ask(api.inAppBrowser.control({ action: 'handoff_open', conversationId }));
      return !isRefusal(answer) && answer.ok && answer.runs > 0;
    },
    async handBack(conversationId) {
      const answer = await ask(api.inAppBrowser.control({ action: 'handback', conversationId }));
      return isRefusal(answer) ? answer : answer.ok ? null : { success: false, code: answer.code };
    },
  },
  saidIn(conversationId, runId) {
    const held = chats.of(conversationId).runs.get(runId);
    return held ? (committedCommentaries(held.events).at(-1) ?? '') + liveReply(held) : '';
  },
});

newChats.subscribe(outbox.newChat);
/** No row leads back to a chat that is gone: who leaves it finds in the new one what they have written there. */
let shown: string | null = null;
route.subscribe(() => {
  const { route: now } = route.get();
  const left = shown;
  shown = now.page === 'chat' ? now.conversationId : null;
  if (left !== null && left !== shown && isGone(left)) outbox.takeToNew(left);
});
chats.start();
runAsks.start();
session.onSignedIn(account => {
  outbox.enterAs(account);
  places.enter(account);
  wishes.enter(account);
});
connection.onChanged(online => {
  if (!online) return;
  chats.retry();
  void modelChoice.open(inSight());
});
for (const { subscribe } of [conversations, route]) subscribe(followList);
addEventListener('blur', () => void (leftAt = systemClock.now()));
onLookAgain(isBack => {
  if (isBack) {
    const isLong = passedSince(systemClock, leftAt) > AWAY_MS;
    const reading = chats.lookAgain();
    if (isLong) afterReturn = reading;
  }
  const id = inSight();
  if (id !== null) void modelChoice.open(id);
});
// A quit hides the window and then ends the page without another word.
for (const event of ['visibilitychange', 'pagehide']) {
  addEventListener(event, () => {
    outbox.flush();
    places.flush();
    wishes.flush();
    followList();
  });
}
