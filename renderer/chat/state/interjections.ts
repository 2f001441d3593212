/** What the person adds while an answer is being worked on. */
import { orchestratorInterjectPath } from '../../../core-adapter/tasks/orchestratorRoutes.ts';
import { now } from '../../page/asks.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';

/** The lines of what was added, by conversation, until its answer is there. */
const lines = new Map<string, string[]>();
/** The same text asked again after a lost answer is the same message. */
const last = { key: '', id: '' };

api.on('runtime:run', ({ sessionId, run }) => {
  if (run.pending) return;
  for (const id of lines.get(sessionId) ?? []) now.drop(id);
  lines.delete(sessionId);
});

/** False where Core does not take it: then it waits for the end of the answer, like any message. */
export async function addToAnswer(conversationId: string, text: string): Promise<boolean> {
  const path = orchestratorInterjectPath(conversationId);
  if (path === null) return false;
  const key = `${conversationId} ${text}`;
  if (last.key !== key) Object.assign(last, { key, id: crypto.randomUUID() });
  const clientMessageId = last.id;
  const answer = await ask(api.orchestrator.request(path, { method: 'POST', body: { text, clientMessageId } }));
  if (isRefusal(answer)) return false;
  last.key = '';
  const id = `added:${clientMessageId}`;
  lines.set(conversationId, [...(lines.get(conversationId) ?? []), id]);
  const said = text.length > 80 ? `${text.slice(0, 80)}…` : text;
  now.put({ id, chat: conversationId, words: { zh: `已补充：${said}`, en: `Added: ${said}` } });
  return true;
}
