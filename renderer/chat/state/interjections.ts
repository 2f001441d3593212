/** What the person adds while an answer is being worked on. */
import {
  orchestratorInterjectionsPath,
  orchestratorInterjectPath,
} from '../../../core-adapter/tasks/orchestratorRoutes.ts';
import { readable, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { now } from '../../page/asks.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { session } from '../../state/stores.ts';
import { composerState } from './chatState.ts';
import { chats, drafts } from './stores.ts';

interface Added {
  id: string;
  text: string;
  /** Whether Core has taken it. */
  isTaken: Promise<boolean>;
}
/** What was added, by conversation, until its answer is there. */
const added = new Map<string, Added[]>();
/** The same text asked again after a lost answer is the same message. */
const last = { key: '', id: '' };

const readAdded = record({
  interjections: readable(record({ clientMessageId: text(512), state: text(64) })),
}); // assumed

/** What came too late for the answer is in the message field again. */
async function giveBack(conversationId: string, messages: readonly Added[]) {
  // The answer may end before Core has said that it took one.
  await Promise.all(messages.map(one => one.isTaken));
  for (const { id } of messages) now.drop(`added:${id}`);
  const path = orchestratorInterjectionsPath(conversationId);
  const answer = path === null ? null : await ask(api.orchestrator.request(path));
  const told = answer && !isRefusal(answer) ? readAdded(answer.payload) : null;
  const late = messages.filter(({ id }) =>
    told?.interjections.some(one => one.clientMessageId === id && one.state === 'pending'),
  );
  if (late.length === 0) return;
  const written = drafts.textOf(conversationId);
  drafts.write(conversationId, [...late.map(one => one.text), written].filter(Boolean).join('\n'));
}

function settle(conversationId: string) {
  const messages = added.get(conversationId);
  added.delete(conversationId);
  if (messages) void giveBack(conversationId, messages);
}
api.on('runtime:run', ({ sessionId, run }) => void (run.pending || settle(sessionId)));
session.onIdentity(() => added.clear());

/** False where Core does not take it: then it waits for the end of the answer, like any message. */
export async function addToAnswer(conversationId: string, said: string): Promise<boolean> {
  const path = orchestratorInterjectPath(conversationId);
  if (path === null) return false;
  const key = `${conversationId} ${said}`;
  if (last.key !== key) Object.assign(last, { key, id: crypto.randomUUID() });
  const clientMessageId = last.id;
  const asked = ask(api.orchestrator.request(path, { method: 'POST', body: { text: said, clientMessageId } }));
  const isTaken = asked.then(answer => !isRefusal(answer));
  const others = (added.get(conversationId) ?? []).filter(({ id }) => id !== clientMessageId);
  added.set(conversationId, [...others, { id: clientMessageId, text: said, isTaken }]);
  if (!(await isTaken)) return false;
  last.key = '';
  const short = said.length > 80 ? `${said.slice(0, 80)}…` : said;
  const words = { zh: `已补充：${short}`, en: `Added: ${short}` };
  now.put({ id: `added:${clientMessageId}`, chat: conversationId, words });
  // Core took it, but the answer was over before it was even asked.
  if (composerState(chats.of(conversationId)) === 'ready') settle(conversationId);
  return true;
}
