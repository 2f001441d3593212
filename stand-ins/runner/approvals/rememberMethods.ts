/** After a task the person can let for good what they let once, in one go. */
import { ruleText, sanitizePermissionRule } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import { rememberBatchMaterial } from '../../../core-contracts/runner/approvals/taskScopeMaterial.ts';
import { foldersOf, sha256 } from '../folders/folders.ts';
import { Refusal, type Subject } from '../runner.ts';
import { approvalsOf } from './approvals.ts';
import { checkConfirmation } from './confirmations.ts';

export const rememberMethods: Subject = runner => {
  const approvals = approvalsOf(runner);
  const folders = foldersOf(runner);
  const suggested = (runId: unknown) =>
    approvals.allowedIn(runId).filter(({ rootId, rule }) => {
      const { policy } = folders.find(rootId);
      return !policy.rules.some(known => ruleText(known) === ruleText(rule));
    });
  return {
    'approval.suggestedRules': ({ runId }) => ({
      rules: suggested(runId).map(({ rootId, rule, kind }) => ({ rootId, rule, kinds: [kind] })),
    }),
    'approval.rememberBatch'({ runId, rootId, rules: asked, confirmation }, { connection }) {
      const offered = new Set(suggested(runId).map(({ rule }) => ruleText(rule)));
      const rules = (Array.isArray(asked) ? asked : []).map(one => {
        const rule = sanitizePermissionRule(one);
        if (!rule || !offered.has(ruleText(rule))) throw new Refusal('approval_remember_not_suggested');
        return rule;
      });
      const material = rememberBatchMaterial({ runId: String(runId), rootId: String(rootId), rules });
      const subject = { purpose: 'approval', subjectId: String(runId), binding: sha256(material) } as const;
      checkConfirmation(connection, subject, confirmation);
      const { policy, revision } = folders.find(rootId);
      folders.change(String(rootId), {
        policy: { ...policy, rules: [...policy.rules, ...rules] },
        revision: revision + 1,
      });
      return { remembered: rules.length };
    },
  };
};
