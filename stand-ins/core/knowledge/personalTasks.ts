/** What the agent that everybody has keeps in view for its person. */
import { createHash } from 'node:crypto';
import { PERSONAL_TASK_SCHEMA } from '../../../core-contracts/knowledge/agentRoutes.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Runs } from '../runs/runs.ts';
import { type Account, hex, iso } from '../server/accounts.ts';
import { ok, type Reply } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';

interface Kept extends JsonRecord {
  id: string;
  revision: number;
}

export function openPersonalTasks({ records, clock, runs }: { records: Records; clock: Clock; runs: Runs }) {
  const shelf = records.listed<{ userId: string; binding: Kept; goalText: string; runId: string }>('personal-tasks');
  const of = ({ userId }: Account) => shelf.all().filter(one => one.userId === userId);

  function told({ binding, goalText, runId }: ReturnType<typeof of>[number], { userId }: Account) {
    const found = runs.get(runId, userId)!;
    // Both tell of the same run in the same words.
    const run = runs.told(found);
    return { binding, goalText, facts: { ok: true, run }, timeline: { ok: true, run, events: found.events } };
  }

  return {
    /** The run that was made is a task from now on. */
    keep(account: Account, agentId: string, created: Reply): Reply {
      const { run } = created.body as { run: { runId: string; conversationId: string } };
      const goalText = runs.get(run.runId, account.userId)!.asked.userText;
      const known = of(account).find(one => one.runId === run.runId);
      const at = iso(clock.now());
      const binding = {
        schema: PERSONAL_TASK_SCHEMA,
        id: hex('personal_task'),
        agentId,
        contextId: account.contextId,
        conversationId: run.conversationId,
        projectId: null,
        disposition: 'tracking',
        revision: 1,
        goalDigest: createHash('sha256').update(goalText).digest('hex'),
        runLinks: [{ assistantRunId: run.runId }],
        createdAt: at,
        updatedAt: at,
      };
      const task = known ?? { userId: account.userId, binding, goalText, runId: run.runId };
      shelf.put(task.binding.id, task);
      return ok({ task: told(task, account) });
    },
    list: (account: Account) => of(account).map(one => told(one, account)),
    /** Null when there is none, or when it was changed since. */
    change(account: Account, id: string, { expectedRevision, disposition }: JsonRecord) {
      const found = of(account).find(one => one.binding.id === id);
      if (!found || found.binding.revision !== expectedRevision) return null;
      const updatedAt = iso(clock.now());
      const binding = { ...found.binding, disposition, revision: found.binding.revision + 1, updatedAt };
      const task = { ...found, binding };
      shelf.put(id, task);
      return told(task, account);
    },
  };
}
