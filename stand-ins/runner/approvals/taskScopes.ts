/** What the person has let a task do without being asked again, for as long as it goes on. */
import {
  LOCAL_TASK_SCOPE_OPERATIONS,
  type TaskScopeGrant,
  type TaskScopeOfferV1,
} from '../../../core-contracts/runner/approvals/taskScope.ts';
import { taskScopeCanonicalOffer } from '../../../core-contracts/runner/approvals/taskScopeMaterial.ts';
import { hex } from '../proofs.ts';
import type { Runner } from '../runner.ts';

type Source = NonNullable<TaskScopeGrant['source']>;
interface Task {
  runId: string;
  rootId: string;
}

/** For a question about work anywhere in the folder. */
export const WHOLE_FOLDER: TaskScopeOfferV1 = {
  scopes: [{ area: 'folder', pattern: '**' }],
  operations: [...LOCAL_TASK_SCOPE_OPERATIONS],
};

export type TaskScopes = ReturnType<typeof openTaskScopes>;
const opened = new WeakMap<Runner, TaskScopes>();
export function taskScopesOf(runner: Runner): TaskScopes {
  const scopes = opened.get(runner) ?? openTaskScopes(runner);
  opened.set(runner, scopes);
  return scopes;
}

function openTaskScopes(runner: Runner) {
  const kept = runner.kept<TaskScopeGrant[]>('task-scopes', []);
  const active = (fits: (grant: TaskScopeGrant) => boolean) =>
    kept.get().filter(grant => grant.state === 'active' && fits(grant));
  return {
    active,
    grant({ runId, rootId }: Task, offer: TaskScopeOfferV1, source: Source): TaskScopeGrant {
      const grant: TaskScopeGrant = {
        grantId: `task_scope_${hex(16)}`,
        runId,
        rootId,
        ...taskScopeCanonicalOffer(offer),
        source,
        state: 'active',
        createdAt: new Date().toISOString(),
        endedAt: null,
        endReason: null,
      };
      kept.set([...kept.get(), grant]);
      runner.report({ kind: 'task_scope.granted', runId, payload: { grantId: grant.grantId, rootId } });
      return grant;
    },
    end(fits: (grant: TaskScopeGrant) => boolean, reason: string): number {
      const ending = active(fits);
      const ended = { state: 'ended', endedAt: new Date().toISOString(), endReason: reason } as const;
      kept.set(kept.get().map(grant => (ending.includes(grant) ? { ...grant, ...ended } : grant)));
      for (const { grantId, runId } of ending) {
        runner.report({ kind: 'task_scope.ended', runId, payload: { grantId, reason } });
      }
      return ending.length;
    },
    /** Whether what the question offers was allowed before. */
    covers: ({ runId, rootId }: Task, { operations, scopes }: TaskScopeOfferV1) =>
      active(grant => grant.runId === runId && grant.rootId === rootId).some(
        grant =>
          operations.every(one => grant.operations.includes(one)) &&
          scopes.every(({ pattern }) => grant.scopes.some(one => one.pattern === '**' || one.pattern === pattern)),
      ),
  };
}
