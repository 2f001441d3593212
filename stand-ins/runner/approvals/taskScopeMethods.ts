/** The host asks beforehand for what a task may do, lists what was allowed, and ends it. */
import { sanitizeTaskScopeOffer } from '../../../core-contracts/runner/approvals/taskScope.ts';
import { taskScopeGrantMaterial } from '../../../core-contracts/runner/approvals/taskScopeMaterial.ts';
import { foldersOf, sha256 } from '../folders/folders.ts';
import { Refusal, type Subject } from '../runner.ts';
import { approvalsOf } from './approvals.ts';
import { taskScopesOf } from './taskScopes.ts';

export const taskScopeMethods: Subject = runner => {
  const scopes = taskScopesOf(runner);
  const folders = foldersOf(runner);
  return {
    'taskScope.request'({ runId: run, rootId: root, ...asked }) {
      const offer = sanitizeTaskScopeOffer(asked);
      const { rootId, generation } = folders.find(root);
      if (!offer) throw new Refusal('task_scope_invalid');
      const task = { runId: String(run), rootId };
      const entryDigest = sha256(taskScopeGrantMaterial({ ...task, generation, offer }));
      const subject = { summary: 'Work without further questions', taskScope: offer };
      const { approvalId, answer } = approvalsOf(runner).put({
        ...task,
        kind: 'task_scope_grant',
        subject,
        entryDigest,
      });
      void answer.then(isAllowed => isAllowed && scopes.grant(task, offer, 'task_start'));
      return { approvalId, ...offer, bindingDigest: entryDigest };
    },
    'taskScope.list': ({ runId, rootId }) => ({
      grants: scopes.active(
        grant => (runId === undefined || grant.runId === runId) && (rootId === undefined || grant.rootId === rootId),
      ),
    }),
    'taskScope.end': ({ grantId, runId }) => ({
      ended: scopes.end(grant => (grantId === undefined ? grant.runId === runId : grant.grantId === grantId), 'user'),
    }),
  };
};
