/** The Runner's questions: they wait here for the person, and none is approved without them. */
import {
  buildApprovalDecision,
  offeredTaskScope,
  outsideRootRememberRule,
} from '../../../core-contracts/runner/approvals/approvalDecision.ts';
import {
  type ApprovalDeniedReason,
  isHighRiskApproval,
} from '../../../core-contracts/runner/approvals/approvalKinds.ts';
import {
  type LocalApprovalRequest,
  readApprovalRequest,
} from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import {
  localRunnerSshSecretTokenOf,
  localRunnerVpnSecretTokenOf,
} from '../../../core-contracts/runner/approvals/approvalTokens.ts';
import type { NativeDialogConfirmation } from '../../../core-contracts/runner/approvals/nativeConfirmation.ts';
import {
  type PermissionRule,
  ruleText,
  sanitizePermissionRule,
} from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import { permissionRuleKey, type TaskScopeGrant } from '../../../core-contracts/runner/approvals/taskScope.ts';
import type { RunnerApprovalReview } from '../../../core-contracts/runner/files/fileBatch.ts';
import {
  type NativeFileBatchFacts,
  nativeFileBatchFactsFromReview,
} from '../../../core-contracts/runner/files/fileBatchWords.ts';
import { isRunnerDigest } from '../../../core-contracts/runner/forms.ts';
import { LOCAL_RUNNER_EVENT_CHANNELS } from '../../../core-contracts/runner/runs/eventChannels.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { NativeConfirmPrompt } from '../../approvals/nativeConfirmText.ts';
import { SETTLED } from '../../shared/native/openQuestions.ts';
import { noteFound } from '../../shared/platform/lostAnswers.ts';
import type { RowHandlers } from '../connection/eventIntake.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import { type RunnerConnection, type RunnerLink, requireConnection } from '../connection/runnerLink.ts';
import type { FolderRecords } from '../folders/folderRecords.ts';
import { type ApprovalEnd, approvalEndOf, createApprovalEnds } from './approvalEnds.ts';
import type { RunnerBatchReviewService } from './batchReview.ts';
import { type Confirmer, personConfirmation } from './confirmThen.ts';
import type { FolderPolicies } from './folderPolicy.ts';
import { grantOf, type LocalTaskScopeHost, taskScopeOfferBinding } from './taskScopeHost.ts';

export interface ApprovalsOptions {
  link: Pick<RunnerLink, 'current' | 'onConnected'>;
  records: Pick<FolderRecords, 'hostRecord' | 'isOwn'>;
  reviews: Pick<RunnerBatchReviewService, 'readReview'>;
  scopes: Pick<LocalTaskScopeHost, 'verifyTaskScopeGrant' | 'scopePrompt'>;
  policies: Pick<FolderPolicies, 'setFolderPackageRegistries' | 'getPolicy'>;
  confirmer: Confirmer;
  deviceName(): string;
  /** What the person asked the task for, as its box names it. */
  taskTitle(runId: string): string | null;
  emit(channel: string, payload: unknown): void;
  log: Pick<Log, 'info' | 'warn'>;
}
export type LocalApprovals = ReturnType<typeof createLocalApprovals>;

/** From the window; only a literal true approves. */
export interface ApprovalChoice {
  approve: boolean;
  remember?: unknown;
  acknowledged?: boolean;
  reviewDigest?: unknown;
  grantScope?: boolean;
  grantSite?: boolean;
}

const CODES = {
  cancelled: 'approval_native_dialog_cancelled',
  automated: 'approval_automation_context',
  unavailable: 'approval_native_confirmation_unavailable',
  tooLong: 'approval_native_confirmation_text_too_long',
};
const ANSWERED_HERE: ReadonlySet<string> = new Set([CODES.cancelled, CODES.automated]);
const DENIED: Readonly<Partial<Record<string, ApprovalDeniedReason>>> = {
  native_dialog_cancelled: 'native_dialog_cancelled',
  automation_context: 'automation_context',
};

/** By its ids alone: the rest of such a request may hold anything. */
export function describeUnreadableApproval(params: unknown): string {
  const { approvalId, kind } = isRecord(params) ? params : {};
  const id = typeof approvalId === 'string' && /^[A-Za-z0-9_.:-]{1,128}$/.test(approvalId) ? approvalId : 'invalid id';
  const named = typeof kind === 'string' && /^[a-z][a-z0-9_]{0,63}$/.test(kind) ? kind : 'invalid kind';
  return `approval ${id}, kind ${named}`;
}

export function createLocalApprovals(options: ApprovalsOptions) {
  const { link, records, reviews, scopes, policies, confirmer, deviceName, taskTitle, emit, log } = options;
  const pending = new Map<string, LocalApprovalRequest>();
  /** One-shot references to typed secrets. They never leave this process by another way than the hand-over. */
  const secretTokens = new Map<string, string>();
  /** Their decision is on its way to the Runner. They stay in the list until it tells that they are over. */
  const going = new Set<string>();
  /** Of questions whose box stands open. */
  const boxes = new Map<string, AbortController>();
  const ends = createApprovalEnds();
  const tell = (request: LocalApprovalRequest | null) => emit(LOCAL_RUNNER_EVENT_CHANNELS.approvalRequest, request);

  /** Work of an earlier account may outlive its session: what it asks is for nobody else to see or allow. */
  function isForPerson({ rootId }: LocalApprovalRequest): boolean {
    const folder = rootId === null ? null : records.hostRecord(rootId);
    return folder === null || records.isOwn(folder);
  }
  function find(approvalId: unknown): LocalApprovalRequest | null {
    const request = typeof approvalId === 'string' ? pending.get(approvalId) : undefined;
    return request && isForPerson(request) ? request : null;
  }

  // The Runner tells again what still waits; what an earlier one asked nobody waits for any more.
  link.onConnected(() => {
    if (pending.size === 0) return;
    for (const approvalId of [...pending.keys()]) drop(approvalId);
    tell(null);
  });

  /** A box for it closes: nobody is to confirm what is over. */
  function drop(approvalId: string): boolean {
    secretTokens.delete(approvalId);
    const isGone = pending.delete(approvalId);
    boxes.get(approvalId)?.abort(SETTLED);
    return isGone;
  }
  function settle(approvalId: string): boolean {
    if (!drop(approvalId)) return false;
    tell(null);
    return true;
  }

  function nativePrompt(
    request: LocalApprovalRequest,
    rule: PermissionRule | null,
    review: RunnerApprovalReview | null,
    fileBatch: NativeFileBatchFacts | null,
  ): NativeConfirmPrompt {
    const { kind, rootId, runId, target, subject, outsideRootAction, effectiveNetwork, sandboxEvidence = [] } = request;
    const folder = rootId === null ? null : records.hostRecord(rootId);
    return {
      kind: isHighRiskApproval(kind) ? kind : rule ? 'remember' : 'escalation',
      subject,
      ...(rule && { rememberRule: ruleText(rule) }),
      ...(kind === 'write_outside_root' && outsideRootAction === 'trash' && { trash: true }),
      folder: kind === 'user_terminal' && target ? target : folder?.displayPath || folder?.label || null,
      deviceName: deviceName(),
      network: effectiveNetwork,
      evidence: sandboxEvidence,
      ...(fileBatch ? { fileBatch } : { review }),
      ...(kind === 'run_unsandboxed_grant' && { taskTitle: runId && taskTitle(runId) }),
    };
  }

  /** The Runner's own suggestion, when the person took it: nothing wider is ever remembered. */
  function chosenRule(request: LocalApprovalRequest, remember: unknown): PermissionRule | null {
    if ((remember ?? null) === null) return null;
    const offered = request.kind === 'write_outside_root' ? outsideRootRememberRule(request) : request.suggestedRule;
    const chosen = sanitizePermissionRule(remember);
    if (!offered || !chosen || permissionRuleKey(chosen) !== permissionRuleKey(offered)) {
      throw hostError('approval_remember_not_suggested');
    }
    return offered;
  }

  async function readReview({ approvalId }: LocalApprovalRequest, seen: unknown): Promise<RunnerApprovalReview | null> {
    const read = await reviews.readReview(approvalId);
    if (read.status === 'failed') throw hostError(read.code);
    if (read.status === 'unsupported') return null;
    const isStale = isRunnerDigest(seen) && seen !== read.review.binding.bindingDigest;
    if (isStale) throw hostError('approval_review_stale');
    return read.review;
  }

  /** The box for a high risk, a rule that stays or a whole scope. */
  async function askNatively(
    { connection, isWaiting }: Asking,
    request: LocalApprovalRequest,
    rule: PermissionRule | null,
    choice: ApprovalChoice,
    deny: (reason: ApprovalDeniedReason) => Promise<void>,
  ): Promise<{ confirmation: NativeDialogConfirmation; reviewDigest: string | undefined }> {
    const { approvalId, kind, entryDigest, batch } = request;
    const review = isHighRiskApproval(kind) ? await readReview(request, choice.reviewDigest) : null;
    const fileBatch = review && kind === 'file_batch' ? nativeFileBatchFactsFromReview(review, batch?.calls) : null;
    // Nobody approves a list that the box could not name.
    if (kind === 'file_batch' && !fileBatch) throw hostError('approval_review_invalid');
    scopes.verifyTaskScopeGrant(request);
    const isScope = kind === 'task_scope_grant' || choice.grantScope === true;
    const base = nativePrompt(request, rule, review, fileBatch);
    const binding = choice.grantScope === true ? taskScopeOfferBinding(request) : entryDigest;
    if (binding === null) throw hostError('approval_binding_missing');
    const box = new AbortController();
    boxes.set(approvalId, box);
    try {
      const confirmation = await personConfirmation({
        confirmer,
        connection,
        codes: CODES,
        prompt: isScope ? scopes.scopePrompt(request, base) : base,
        subject: { purpose: 'approval', subjectId: approvalId, binding },
        stillAsked() {
          if (!isWaiting()) throw hostError('approval_not_found');
        },
        closes: box.signal,
        refused: code => {
          const reason = DENIED[code];
          return reason && deny(reason);
        },
      });
      return { confirmation, reviewDigest: review?.binding.bindingDigest };
    } finally {
      if (boxes.get(approvalId) === box) boxes.delete(approvalId);
    }
  }

  interface Decided {
    approvalId: string;
    decision: ApprovalEnd;
    taskScope: TaskScopeGrant | null;
  }

  /** For who wants what is over: whether it ended so, whoever decided it. What was to hold for longer is not part of that. */
  function asItEnded(approvalId: string, { approve, remember, grantScope, grantSite }: ApprovalChoice): Decided {
    const decision = ends.of(approvalId);
    if (decision === null) throw hostError('approval_not_found');
    const isMore = approve === true && Boolean(remember || grantScope || grantSite);
    if (isMore || (decision === 'approved') !== (approve === true)) throw hostError(`approval_already_${decision}`);
    return { approvalId, decision, taskScope: null };
  }

  async function decide(approvalId: unknown, choice: ApprovalChoice, senderFrame: string | undefined) {
    const request = find(approvalId);
    if (!request) return asItEnded(String(approvalId), choice);
    const connection = requireConnection(link);
    const isWaiting = () => pending.get(request.approvalId) === request && link.current() === connection;
    try {
      return await decideWaiting(request, choice, { connection, isWaiting, senderFrame });
    } catch (error) {
      // The person's own no counted, and that is told.
      if (isWaiting() || ANSWERED_HERE.has(codeOfFailure(error, ''))) throw error;
      if (ends.of(request.approvalId) === null) throw error;
      return asItEnded(request.approvalId, choice);
    }
  }

  interface Asking {
    connection: RunnerConnection;
    isWaiting(): boolean;
    senderFrame: string | undefined;
  }

  /** Once: a second click decides nothing. Where the answer is lost, the Runner still tells what it did. */
  async function send({ approvalId }: LocalApprovalRequest, approve: boolean, params: JsonRecord, asking: Asking) {
    if (!asking.isWaiting() || going.has(approvalId)) throw hostError('approval_not_found');
    going.add(approvalId);
    try {
      const answer = await asking.connection.rpc.request('approval.decide', params);
      ends.tell(approvalId, approve ? 'approved' : 'denied');
      settle(approvalId);
      return answer;
    } catch (error) {
      const code = codeOfFailure(error, '');
      // A card for it could never be answered.
      if (code === 'approval_not_found') settle(approvalId);
      const isCut = code === 'runner_disconnected';
      const word = ends.of(approvalId) ?? (isCut ? await ends.afterReconnect(approvalId) : null);
      if (word !== null) noteFound();
      if (word === (approve ? 'approved' : 'denied') && code !== 'approval_not_found') return {};
      throw error;
    } finally {
      going.delete(approvalId);
    }
  }

  async function decideWaiting(
    request: LocalApprovalRequest,
    choice: ApprovalChoice,
    asking: Asking,
  ): Promise<Decided> {
    const { approvalId, kind } = request;
    const { senderFrame } = asking;
    const deny = async (deniedReason?: ApprovalDeniedReason) => {
      const denial = buildApprovalDecision(request, false, null, false, { deniedReason, senderFrame });
      await send(request, false, denial, asking);
    };

    if (choice.approve !== true) {
      await deny();
      return { approvalId, decision: 'denied', taskScope: null };
    }
    const rule = chosenRule(request, choice.remember);
    const { grantScope, grantSite, acknowledged } = choice;
    // The box would name the places alone, and not that the sandbox is left.
    if (grantScope === true && !offeredTaskScope(request)) throw hostError('task_scope_not_offered');
    const needsBox = isHighRiskApproval(kind) || rule !== null || grantScope === true;
    const proof = needsBox
      ? await askNatively(asking, request, rule, choice, reason => deny(reason).catch(() => {}))
      : { confirmation: undefined, reviewDigest: choice.reviewDigest };
    const extra = { ...proof, senderFrame, grantScope, grantSite };
    const decision = buildApprovalDecision(request, true, rule, acknowledged === true, extra);
    const answer = await send(request, true, decision, asking);
    // The Runner has added the rule to the folder's policy. Unread, the next change of that would take it away again.
    if (rule) void policies.getPolicy(request.rootId);
    const taskScope = grantOf(answer);
    if (taskScope) log.info(`Task scope ${taskScope.grantId} granted to run ${taskScope.runId}.`);
    return { approvalId, decision: 'approved', taskScope };
  }

  const rows: RowHandlers = {
    'approval.request'({ local: payload, runId }, { afterHistory }) {
      const request = readApprovalRequest({ runId, ...payload });
      if (!request) {
        log.warn(`A Local Runner approval request could not be read: ${describeUnreadableApproval(payload)}.`);
        return;
      }
      const token = localRunnerSshSecretTokenOf(payload) ?? localRunnerVpnSecretTokenOf(payload);
      if (token) secretTokens.set(request.approvalId, token);
      pending.set(request.approvalId, request);
      afterHistory(() => {
        if (pending.get(request.approvalId) !== request) return;
        ends.tell(request.approvalId, 'waits');
        if (isForPerson(request)) tell(request);
      });
    },
    'approval.decided'({ local: payload }) {
      const approvalId = String(own(payload, 'approvalId'));
      // Of one that was taken from the person nobody asks any more.
      if (pending.has(approvalId) || going.has(approvalId)) ends.tell(approvalId, approvalEndOf(payload));
      settle(approvalId);
    },
  };

  const decideApproval = (
    approvalId: unknown,
    choice: ApprovalChoice,
    { senderFrame }: { senderFrame?: string } = {},
  ) => call(() => decide(approvalId, choice, senderFrame), 'approval_failed');

  return {
    rows,
    list: () => [...pending.values()].filter(isForPerson),
    find,
    hasSecretToken: (approvalId: string) => secretTokens.has(approvalId),
    /** Forgets it: a reference serves once. */
    takeSecretToken(approvalId: string): string | null {
      const token = secretTokens.get(approvalId) ?? null;
      secretTokens.delete(approvalId);
      return token;
    },
    settle,

    decideApproval,
    /** The person has stopped a run, or what it does in the browser: nothing that it asked for is to be allowed any more. */
    declineFor(stopped: string, only?: LocalApprovalRequest['kind']): void {
      const ofRun = [...pending.values()].filter(({ runId, kind }) => runId === stopped && (only ?? kind) === kind);
      for (const { approvalId } of ofRun) {
        void decideApproval(approvalId, { approve: false }, { senderFrame: 'main:run_stopped' });
      }
    },

    /** When a session ends or a folder is unbound. A card that was voided is never approved later. */
    voidPendingApprovals(reason: string, rootId?: string): number {
      const voided = [...pending.values()].filter(request => rootId === undefined || request.rootId === rootId);
      if (voided.length === 0) return 0;
      for (const { approvalId } of voided) drop(approvalId);
      tell(null);
      const rpc = link.current()?.rpc;
      for (const request of voided) {
        const denial = buildApprovalDecision(request, false, null);
        void rpc?.request('approval.decide', denial).catch(() => {});
      }
      log.info(`Voided ${voided.length} waiting Local Runner approval(s) (${reason}).`);
      return voided.length;
    },

    /** Answers a question about the network for good. The Runner then settles its card by itself. */
    async rememberPackageRegistries(approvalId: unknown) {
      const request = find(approvalId);
      if (!request) return { ok: false as const, code: 'approval_not_found' };
      const { rootId, suggestedFolderSetting: setting } = request;
      if (setting?.network !== 'package_registries' || rootId === null) {
        return { ok: false as const, code: 'policy_registries_not_offered' };
      }
      log.info(`Local approval ${approvalId} (network): answered with the folder's package registries setting.`);
      return policies.setFolderPackageRegistries(rootId, true);
    },
  };
}
