/** What comes from elsewhere, bound to the window's own stores. */
import { systemClock } from '../../shared/clock.ts';
import { readable } from '../../shared/reading/read.ts';
import { bool, text } from '../../shared/reading/values.ts';
import { chats, outbox, runAsks } from '../chat/state/stores.ts';
import { asks, ongoingWork } from '../page/asks.ts';
import { chatPlaces, lookForPlaces, otherComputers } from '../page/chatPlaces.ts';
import { say } from '../page/say.ts';
import { api, ask } from '../state/bridge.ts';
import { keptValues } from '../state/kept.ts';
import { createKeptByConversation } from '../state/keptByConversation.ts';
import { connection, conversations, notRead, route, session } from '../state/stores.ts';
import { createCrossChatAsks } from './crossChatAsks.ts';
import { keepLooking } from './lookAgain.ts';
import { createOpenRuns } from './openRuns.ts';
import { createPhoneMessages } from './phoneMessages.ts';
import { createQueuedElsewhere } from './queuedElsewhere.ts';
import { readThread } from './remoteThreads.ts';
import { createSubtasks } from './subtasks.ts';
import { createTaskAsks } from './taskAsks.ts';
import { createTaskList } from './taskList.ts';
import { tasksWords } from './tasksWords.ts';

const messages = createPhoneMessages({
  api,
  asks,
  now: ongoingWork,
  show: outbox.show,
  reload: id => void (chats.get().has(id) && chats.load(id)),
  others: otherComputers,
});
const queuedElsewhere = createQueuedElsewhere({ api, now: ongoingWork, others: otherComputers });
keepLooking(lookForPlaces);
// Which computers there are is known only after the first chat was opened.
chatPlaces.subscribe(() => void queuedElsewhere.look());
api.on('deviceQueue:summary', summary => void messages.showWaiting(summary));
api.on('deviceQueue:open', ({ conversationId }) => route.openChat(conversationId));
api.deviceQueue.onReleasable(released => void messages.release(released));

const keptRuns = createKeptByConversation({
  name: 'runs',
  read: readable(text(512)),
  kept: keptValues,
  clock: systemClock,
});
const openRuns = createOpenRuns({ api, kept: keptRuns, waits: runAsks.tell });
openRuns.start();
addEventListener('pagehide', keptRuns.flush);

export const taskList = createTaskList({
  api,
  isSignedIn: () => session.get().phase === 'signedIn',
  isVisible: () => document.visibilityState === 'visible',
});
const taskAsks = createTaskAsks({ api, asks, again: taskList.load });
const crossChat = createCrossChatAsks({
  api,
  asks,
  isSignedIn: () => session.get().phase === 'signedIn',
  isOfTask: id => taskList.get().tasks.some(one => one.pendingConfirmation?.toolCallId === id),
});
taskList.subscribe(() => {
  taskAsks.show(taskList.get().tasks);
  crossChat.show();
});
api.on('notifications:updated', ({ items }) => void (items.length > 0 && crossChat.load()));
// A run waits for the person, or no longer does.
api.on('chat:turnLive', ({ waitingUser }) => void (waitingUser !== undefined && crossChat.load()));
taskList.start();
let failed = taskList.get().failure;
taskList.subscribe(() => {
  const { failure } = taskList.get();
  if (failure && failure !== failed) notRead(failure);
  failed = failure;
});
connection.onChanged(() => void taskList.load());

/** The chat in front of the person, who sees what its reminders are about. */
const chatInSight = () => {
  const { route: shown } = route.get();
  return shown.page === 'chat' && document.hasFocus() ? shown.conversationId : null;
};
/** One that could not be marked is tried again when the person comes back. */
const tried = new Set<string>();
function seeReminders() {
  const chat = chatInSight();
  for (const { id, conversationId, read } of taskList.get().reminders) {
    if (read || chat === null || conversationId !== chat || tried.has(id)) continue;
    tried.add(id);
    void ask(api.notifications.markRead(id));
  }
}
function comeBack() {
  tried.clear();
  seeReminders();
}
taskList.subscribe(seeReminders);
addEventListener('focus', () => {
  comeBack();
  void taskList.load();
  void crossChat.load();
  // A start from another device may have opened it.
  if (viewing) void readThread(viewing);
  void queuedElsewhere.look();
});
api.on('notifications:activate', ({ id, conversationId }) => {
  void ask(api.notifications.markRead(id));
  if (conversationId === null) route.openPlace('tasks');
  else route.openChat(conversationId);
});

/** Chats with a goal that went on when this window last heard of it: it may wait for the person after a restart. */
const keptGoals = createKeptByConversation({ name: 'goals', read: bool, kept: keptValues, clock: systemClock });
addEventListener('pagehide', keptGoals.flush);

export const subtasks = createSubtasks({
  api,
  now: ongoingWork,
  notStopped: (chat, { taskId, title }) => say(chat, `not-stopped:${taskId}`, tasksWords.notStopped, title),
  goals(chat, items, isGoing) {
    keptGoals.set(chat, isGoing || undefined);
    if (items.length > 0) void import('./goalStores.ts').then(({ goals }) => goals.listed(items));
  },
});

/** Enough for what somebody began elsewhere lately. */
const CHATS_AROUND = 12;
const FRESH_MS = 60_000;
let lookedAt = Number.NEGATIVE_INFINITY;
export function lookAround(): Promise<void> {
  const again = performance.now() - lookedAt > FRESH_MS;
  if (again) lookedAt = performance.now();
  const newest = (conversations.get().list ?? []).slice(0, CHATS_AROUND);
  return subtasks.lookAround(
    newest.map(({ id }) => id),
    { again },
  );
}
const reminded = new Set<string>();
api.on('notifications:updated', ({ items }) => {
  const news = items.filter(one => !one.read && one.conversationId !== null && !reminded.has(one.id));
  for (const { id } of news) reminded.add(id);
  const about = new Set(news.map(one => one.conversationId!));
  void subtasks.lookAround([...about].slice(0, CHATS_AROUND), { again: true });
});

let viewing: string | null | undefined;
function look() {
  const { route: shown } = route.get();
  const isSignedIn = session.get().phase === 'signedIn';
  const chat = isSignedIn && shown.page === 'chat' ? shown.conversationId : null;
  if (chat === viewing) return;
  viewing = chat;
  void ask(api.deviceQueue.setViewing(chat));
  void readThread(chat);
  queuedElsewhere.view(chat);
  subtasks.view(chat);
  // It may have been answered elsewhere, and nobody tells of a run that has ended.
  if (chat !== null) void openRuns.lookIn(chat);
}
route.subscribe(look);
route.subscribe(comeBack);
session.onSignedIn(account => {
  keptRuns.enter(account);
  keptGoals.enter(account);
  look();
  void taskList.load();
  void taskList.remember();
  void crossChat.load();
  void messages.load();
});
keepLooking(openRuns.look);
keepLooking(() => subtasks.lookAround([...keptGoals.get().keys()]));
