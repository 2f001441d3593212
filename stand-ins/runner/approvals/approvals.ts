/** Questions that work waits for, until the person or a setting decides. */
import type { LocalApprovalKind } from '../../../core-contracts/runner/approvals/approvalKinds.ts';
import { isHighRiskApproval } from '../../../core-contracts/runner/approvals/approvalKinds.ts';
import {
  type PermissionRule,
  ruleText,
  sanitizePermissionRule,
} from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import { sanitizeTaskScopeOffer, type TaskScopeOfferV1 } from '../../../core-contracts/runner/approvals/taskScope.ts';
import { taskScopeOfferMaterial } from '../../../core-contracts/runner/approvals/taskScopeMaterial.ts';
import type { RunnerEventRow } from '../../../core-contracts/runner/eventLedger.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { foldersOf, sha256 } from '../folders/folders.ts';
import { hex } from '../proofs.ts';
import { type Connection, Refusal, type Runner, type Subject } from '../runner.ts';
import { checkConfirmation } from './confirmations.ts';
import { taskScopesOf } from './taskScopes.ts';

export interface Question {
  kind: LocalApprovalKind;
  rootId: string;
  runId: string;
  subject: JsonRecord;
  suggestedRule?: PermissionRule;
  /** What the review says beside it. */
  review?: JsonRecord;
  /** Where it is tied to more than to these facts. */
  entryDigest?: string;
  /** An older form of the question. */
  oneShot?: JsonRecord;
}
interface Waiting extends Question {
  approvalId: string;
  entryDigest: string;
  row: RunnerEventRow;
  settle(isApproved: boolean): void;
}

export type Approvals = ReturnType<typeof openApprovals>;
const opened = new WeakMap<Runner, Approvals>();
export function approvalsOf(runner: Runner): Approvals {
  const approvals = opened.get(runner) ?? openApprovals(runner);
  opened.set(runner, approvals);
  return approvals;
}

function openApprovals(runner: Runner) {
  const waiting = new Map<string, Waiting>();
  /** What the person let once, and could let for good. */
  const allowed: { runId: string; rootId: string; kind: string; rule: PermissionRule }[] = [];
  runner.carry(() => [...waiting.values()].map(({ row }) => row));

  function end(approvalId: string, isApproved: boolean, decidedBy: string, isRemembered = false) {
    const question = waiting.get(approvalId);
    if (!question) return;
    waiting.delete(approvalId);
    const decision = isApproved ? 'approved' : 'denied';
    const { kind, rootId, runId, suggestedRule: rule } = question;
    if (isApproved && rule && !isRemembered) allowed.push({ runId, rootId, kind, rule });
    runner.report({ kind: 'approval.decided', runId, payload: { approvalId, kind, rootId, decision, decidedBy } });
    question.settle(isApproved);
  }

  function put(question: Question): { approvalId: string; answer: Promise<boolean> } {
    const { kind, rootId, runId, subject, suggestedRule } = question;
    const approvalId = `runner_approval_${hex(16)}`;
    const entryDigest = question.entryDigest ?? sha256(JSON.stringify([approvalId, kind, rootId, runId, subject]));
    const answer = Promise.withResolvers<boolean>();
    const facts = { approvalId, kind, rootId, runId, subject, entryDigest };
    const payload = { ...facts, ...(suggestedRule && { suggestedRule }) };
    // It must be there when the host answers at once.
    const { oneShot } = question;
    const row = runner.report(
      oneShot
        ? { kind: 'approval.requested', runId, payload: { approvalId, rootId, runId, ...oneShot } }
        : { kind: 'approval.request', runId, payload },
    );
    waiting.set(approvalId, { ...question, approvalId, entryDigest, settle: answer.resolve, row });
    return { approvalId, answer: answer.promise };
  }

  return {
    find(approvalId: unknown): Waiting {
      const question = waiting.get(String(approvalId));
      if (!question) throw new Refusal('approval_not_found');
      return question;
    },
    end,
    allowedIn: (runId: unknown) => allowed.filter(one => one.runId === runId),
    put,
    /** Whether the person let it, now or for the whole task. */
    async ask(question: Question): Promise<boolean> {
      const offer = sanitizeTaskScopeOffer(question.subject['scopeOffer']);
      return (offer !== null && taskScopesOf(runner).covers(question, offer)) || put(question).answer;
    },
    endAll(belongs: (question: Question) => boolean): number {
      const ended = [...waiting.values()].filter(belongs);
      for (const question of ended) end(question.approvalId, false, 'host');
      return ended.length;
    },
  };
}

export const approvalMethods: Subject = runner => {
  const approvals = approvalsOf(runner);
  const folders = foldersOf(runner);

  /** What was remembered or allowed with it changes what must have been confirmed. */
  function check(question: Waiting, params: JsonRecord, connection: Connection) {
    const { approvalId, kind, subject, entryDigest, suggestedRule } = question;
    const { grantScope, confirmation, remember } = params;
    const rule = remember === undefined ? null : sanitizePermissionRule(remember);
    if (remember !== undefined && (!rule || !suggestedRule || ruleText(rule) !== ruleText(suggestedRule))) {
      throw new Refusal('approval_remember_not_suggested');
    }
    if (!isHighRiskApproval(kind) && !rule && grantScope !== true) return rule;
    const offer = subject['scopeOffer'] as TaskScopeOfferV1;
    const binding =
      grantScope === true
        ? sha256(taskScopeOfferMaterial({ approvalId, baseBinding: entryDigest, offer }))
        : entryDigest;
    checkConfirmation(connection, { purpose: 'approval', subjectId: approvalId, binding }, confirmation);
    return rule;
  }

  return {
    'approval.decide'(params, { connection }) {
      const question = approvals.find(params['approvalId']);
      if (params['approve'] !== true) {
        approvals.end(question.approvalId, false, 'user');
        return {};
      }
      const rule = check(question, params, connection);
      if (rule) {
        const { policy, revision } = folders.find(question.rootId);
        folders.change(question.rootId, {
          policy: { ...policy, rules: [...policy.rules, rule] },
          revision: revision + 1,
        });
      }
      const offer = params['grantScope'] === true ? sanitizeTaskScopeOffer(question.subject['scopeOffer']) : null;
      const taskScope = offer && taskScopesOf(runner).grant(question, offer, 'card_offer');
      approvals.end(question.approvalId, true, 'user', rule !== null);
      return taskScope ? { taskScope } : {};
    },
    'approval.review'({ approvalId }) {
      const { approvalId: id, kind, subject, entryDigest, review = {} } = approvals.find(approvalId);
      return {
        review: {
          kind: 'runner_approval',
          id,
          action: kind,
          fullParams: subject,
          object: String(subject['summary'] ?? subject['command'] ?? kind),
          directory: null,
          destination: null,
          recoverable: 'unknown',
          recoverableNote: null,
          binding: { bindingDigest: entryDigest },
          ...review,
        },
      };
    },
  };
};
