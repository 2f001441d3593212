/** What the person adds while an answer is being worked on. */
import {
  orchestratorInterjectionsPath,
  orchestratorInterjectPath,
} from '../../../core-adapter/tasks/orchestratorRoutes.ts';
import { pause, systemClock } from '../../../shared/clock.ts';
import { readable, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { ongoingWork } from '../../page/asks.ts';
import { api, ask, isRefusal, isUnclear } from '../../state/bridge.ts';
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

const TRIES = 3;
const AGAIN_MS = 2_000;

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
    await pause(systemClock, AGAIN_MS);
  }
}

/** What came too late for the answer is in the message field again, and so is what nobody can tell of. */
async function giveBack(conversationId: string, messages: readonly Added[]) {
  const by = identity;
  // The answer may end before Core has said that it took one. What it did not take is in the field still.
  const areTaken = await Promise.all(messages.map(one => one.isTaken));
  const taken = messages.filter((_, at) => areTaken[at]);
  for (const { id } of messages) ongoingWork.drop(`added:${id}`);
  if (taken.length === 0) return;
  const states = await statesIn(conversationId);
  const late = taken.filter(({ id }) => !states || states.get(id) === 'pending');
  if (late.length === 0 || by !== identity) return;
  const written = drafts.textOf(conversationId);
  drafts.write(conversationId, [...late.map(one => one.text), written].filter(Boolean).join('\n'));
}

function settle(conversationId: string) {
  const messages = added.get(conversationId);
  added.delete(conversationId);
  if (messages) void giveBack(conversationId, messages);
}
api.on('runtime:run', ({ sessionId, run }) => void (run.pending || settle(sessionId)));
let identity = 0;
session.onIdentity(() => {
  identity++;
  added.clear();
});

/** False where Core does not take it: then it waits for the end of the answer, like any message. */
export async function addToAnswer(conversationId: string, said: string): Promise<boolean> {
  const path = orchestratorInterjectPath(conversationId);
  if (path === null) return false;
  const key = `${conversationId} ${said}`;
  if (last.key !== key) Object.assign(last, { key, id: crypto.randomUUID() });
  const clientMessageId = last.id;
  const asked = ask(api.core.orchestratorRequest(path, { method: 'POST', body: { text: said, clientMessageId } }));
  const isTaken = asked.then(async answer => {
    if (!isRefusal(answer)) return true;
    // Core may have it though its answer was lost: then it must not be sent a second time.
    return isUnclear(answer) && ((await statesIn(conversationId))?.has(clientMessageId) ?? false);
  });
  const others = (added.get(conversationId) ?? []).filter(({ id }) => id !== clientMessageId);
  added.set(conversationId, [...others, { id: clientMessageId, text: said, isTaken }]);
  if (!(await isTaken)) return false;
  last.key = '';
  const short = said.length > 80 ? `${said.slice(0, 80)}…` : said;
  const words = { zh: `已补充：${short}`, en: `Added: ${short}` };
  ongoingWork.put({ id: `added:${clientMessageId}`, chat: conversationId, words });
  // Core took it, but the answer was over before it was even asked.
  if (composerState(chats.of(conversationId)) === 'ready') settle(conversationId);
  return true;
}
