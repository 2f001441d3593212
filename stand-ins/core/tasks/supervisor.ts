/** Takes what the user adds to a longer piece of work. Other answers don't offer that. */
import { subtaskRoutes } from '../../../core-contracts/conversations/routes.ts';
import type { Core } from '../core.ts';
import { isOver } from '../runs/run.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';

const SUPERVISED: ReadonlySet<string> = new Set(['task', 'research', 'slow', 'subtasks']);
const NOT_OFFERED = new Reply(404, { ok: false });

export function supervisorHandlers({ accounts, conversations, runs, subtasks, clock }: Core) {
  const { said } = subtasks;
  return serve(subtaskRoutes, accounts.signedIn, {
    interject({ account, body, values }) {
      const { conversationId } = values;
      if (!conversations.get(conversationId, account.userId)) return notFound('conversation');
      const going = runs
        .of(account.userId, 10)
        .find(one => one.run.conversationId === conversationId && !isOver(one.run));
      if (!going || !SUPERVISED.has(going.script)) return NOT_OFFERED;
      const { text, clientMessageId } = body;
      const earlier = said.all().some(one => one.clientMessageId === clientMessageId);
      if (!earlier) {
        const at = iso(clock.now());
        said.put(hex('added'), { conversationId, clientMessageId, text, at });
        const { runId } = going.run;
        const origin = { kind: 'interjection', clientMessageId, targetRunId: runId };
        const message = { messageId: String(clientMessageId), runId, role: 'user' as const, content: String(text) };
        conversations.putMessage(conversationId, { ...message, createdAt: at, origin });
      }
      return ok({ interjection: { clientMessageId, state: 'pending' } });
    },
    interjections({ account, values }) {
      if (!conversations.get(values.conversationId, account.userId)) return notFound('conversation');
      const own = said.all().filter(one => one.conversationId === values.conversationId);
      const told = own.map(one => ({ ...one, interjectionId: `added:${one.clientMessageId}`, state: 'consumed' }));
      return ok({ interjections: told });
    },
    wakes({ account, values }) {
      const ended = subtasks.in(values.conversationId, account.userId).filter(one => one.endedAt);
      const wakes = ended.map(({ title, endedAt }) => ({ summary: `${title} ✓`, createdAt: endedAt }));
      return ok({ wakes });
    },
    peek({ account, values }) {
      const found = subtasks.get(values.subtaskId, account.userId);
      if (!found) return notFound('subtask');
      const { title, steps, report } = found;
      return ok({
        peek: { title, ...(values.detail === 'steps' && { steps }), ...(values.detail === 'report' && { report }) },
      });
    },
    subtask({ account, values }) {
      const found = subtasks.get(values.subtaskId, account.userId);
      if (!found) return notFound('subtask');
      const { taskId, revision, events } = found;
      return ok({ subtask: { taskId, revision }, events });
    },
    stop({ account, body, values }) {
      const found = subtasks.get(values.subtaskId, account.userId);
      if (!found) return notFound('subtask');
      if (body['expectedRevision'] !== found.revision) {
        return refuse(409, 'subtask_revision_conflict', 'The subtask has changed.');
      }
      subtasks.stop(found.taskId);
      return ok({});
    },
  });
}
