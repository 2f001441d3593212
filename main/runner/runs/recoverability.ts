/** Deletions that were held back, changes of protected files and folders for outputs: the person decides about them here. */
import {
  type HeldDeletionBatch,
  type HeldDeletionDecision,
  type SourceWriteFacts,
  sanitizeHeldDeletionBatch,
  sanitizeHeldDeletionDecision,
  sanitizeOutputDirList,
  sanitizeOutputOriginalsList,
  sanitizeProtectedProposalDetail,
  sanitizeProtectedProposalList,
  sanitizeRevertDataPurge,
  sanitizeSourceWriteChanges,
} from '../../../core-contracts/runner/files/recoverability.ts';
import {
  isHeldDeletionBatchId,
  isLocalRootId,
  isOpaqueRunnerId,
  isProtectedProposalId,
  isSafeRelativePath,
} from '../../../core-contracts/runner/forms.ts';
import { sanitizeLocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import {
  LOCAL_RUNNER_EVENT_CHANNELS,
  type LocalRunnerChangesHint,
  type RecoverabilityHint,
} from '../../../core-contracts/runner/runs/eventChannels.ts';
import { BoundedMap } from '../../../shared/boundedMap.ts';
import type { Log } from '../../../shared/log.ts';
import { own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import type { HeldDeletion } from '../../approvals/heldDeletionConfirm.ts';
import type { NativeConfirmOutcome } from '../../shared/native/personAsked.ts';
import type { RowHandlers } from '../connection/eventIntake.ts';
import { hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import type { LocalRunnerRpcClient } from '../connection/rpcClient.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';
import type { FolderRecords } from '../folders/folderRecords.ts';
import type { RunFolders } from '../folders/runFolders.ts';

export interface RecoverabilityOptions {
  link: Pick<RunnerLink, 'current'>;
  records: Pick<FolderRecords, 'all' | 'hostRecord' | 'ownRecord' | 'requireFolder'>;
  runFolders: RunFolders;
  /** Null where the person can't be asked. */
  confirmHeldDeletion: ((deletion: HeldDeletion) => Promise<NativeConfirmOutcome>) | null;
  timings: { healthTimeoutMs: number };
  emit(channel: string, payload: unknown): void;
  log: Pick<Log, 'info'>;
}
export type Recoverability = ReturnType<typeof createRecoverability>;

const ROWS = /^(?:source_write|protected_proposal|outputs)\./;
const OFFERED = 256;
const ORIGINAL_OUTPUT = 'original_output_named_dir';
const OUTCOME_CODES: Readonly<Partial<Record<NativeConfirmOutcome, string>>> = {
  automation_context: 'held_deletions_automation_context',
  unavailable: 'held_deletions_confirmation_unavailable',
  cancelled: 'held_deletions_dialog_cancelled',
};

export function createRecoverability(options: RecoverabilityOptions) {
  const { link, records, runFolders, confirmHeldDeletion, timings, emit, log } = options;
  /** What the commands of each run did, by the key of their rows. */
  const commandFacts = new BoundedMap<string, Map<string, SourceWriteFacts>>(200);
  /** The folders of held batches and proposals. */
  const objectRoots = new BoundedMap<string, string>(2_000);
  /** Folders that commands may be allowed to fill, since the Runner kept them from it. */
  const offered = new Map<string, Set<string>>();

  const ask = (method: string, params: object, timeoutMs?: number) =>
    requireConnection(link).rpc.request(method, params, timeoutMs === undefined ? {} : { timeoutMs });
  const hint = (rootId: string, runId: string | null, recoverability: RecoverabilityHint) =>
    emit(LOCAL_RUNNER_EVENT_CHANNELS.changes, {
      rootId,
      runId,
      source: 'run',
      recoverability,
    } satisfies LocalRunnerChangesHint);
  const hintOf = (id: string, runId: string | null, recoverability: RecoverabilityHint) => {
    const rootId = objectRoots.get(id);
    if (rootId) hint(rootId, runId, recoverability);
  };

  function checkedRoot(rootId: unknown, code = 'binding_root_invalid'): string {
    if (!isLocalRootId(rootId)) throw hostError(code);
    if (!records.ownRecord(rootId)) throw hostError('binding_not_found');
    return rootId;
  }

  /** Remembers a row; false when it is about something else. */
  function collectRecoverabilityRow(row: unknown): boolean {
    const given = object(row) ?? {};
    const kind = own(given, 'kind');
    if (typeof kind !== 'string' || !ROWS.test(kind)) return false;
    const payload = object(own(given, 'payload')) ?? {};
    const run = own(given, 'runId');
    const runId = isOpaqueRunnerId(run) ? run : null;
    if (kind === 'source_write.changes' && runId) {
      const meta = { commandId: own(given, 'commandId'), at: own(given, 'at') ?? own(given, 'occurredAt') };
      const facts = sanitizeSourceWriteChanges(payload, meta);
      if (facts) {
        const eventId = own(given, 'eventId');
        const { commandId, processId } = facts;
        const key =
          typeof eventId === 'string' ? eventId : [commandId, processId, own(given, 'sequence')].map(String).join('|');
        commandFacts.set(runId, (commandFacts.get(runId) ?? new Map<string, SourceWriteFacts>()).set(key, facts));
      }
    }
    const root = own(payload, 'rootId');
    if (!isLocalRootId(root)) return true;
    runFolders.learn(runId, root);
    const [batchId, proposalId] = [own(payload, 'batchId'), own(payload, 'proposalId')];
    if (isHeldDeletionBatchId(batchId)) objectRoots.set(batchId, root);
    if (isProtectedProposalId(proposalId)) objectRoots.set(proposalId, root);
    return true;
  }

  /** What a run's commands were kept from writing may be offered as a folder for outputs. */
  function noteRefusedOutputs(runId: string, rootId: string) {
    const paths = offered.get(rootId) ?? new Set<string>();
    offered.set(rootId, paths);
    for (const { writeDenied, ...facts } of commandFacts.get(runId)?.values() ?? []) {
      const candidates = 'outputCandidates' in facts ? (facts.outputCandidates ?? []) : [];
      for (const { path } of [...writeDenied.filter(({ reason }) => reason === ORIGINAL_OUTPUT), ...candidates]) {
        if (paths.size < OFFERED) paths.add(path);
      }
    }
  }

  const rows: RowHandlers = Object.fromEntries(
    ['source_write.*', 'protected_proposal.*', 'outputs.*'].map(wanted => [
      wanted,
      ({ kind, runId, payload, row }, { isHistory }) => {
        collectRecoverabilityRow(row);
        const [root, batchId, proposalId] = ['rootId', 'batchId', 'proposalId'].map(key => own(payload, key));
        const known = isLocalRootId(root) ? root : objectRoots.get(String(batchId ?? proposalId));
        const rootId = known ?? runFolders.rootOf(runId);
        if (rootId && runId && kind === 'source_write.changes') noteRefusedOutputs(runId, rootId);
        if (isHistory) return;
        const recoverability = recoverabilityOf(kind);
        const folders = rootId ? [rootId] : records.all().map(record => record.rootId);
        for (const folder of folders) hint(folder, runId, recoverability);
      },
    ]),
  );

  async function heldBatches(params: object): Promise<HeldDeletionBatch[]> {
    const listed = own(object(await ask('sourceWrite.heldDeletions', params)) ?? {}, 'batches');
    const batches = (Array.isArray(listed) ? listed : []).map(batch => sanitizeHeldDeletionBatch(batch));
    return batches.filter(batch => batch !== null);
  }
  const checkedBatch = (batchId: unknown): string => {
    if (!isHeldDeletionBatchId(batchId)) throw hostError('held_deletions_request_invalid');
    return batchId;
  };
  function decisionOf(answer: unknown, batchId: string): HeldDeletionDecision {
    const decision = sanitizeHeldDeletionDecision(answer, batchId);
    if (!decision) throw hostError('held_deletions_answer_invalid');
    return decision;
  }
  const checkedProposal = (proposalId: unknown): string => {
    if (!isProtectedProposalId(proposalId)) throw hostError('proposal_request_invalid');
    const rootId = objectRoots.get(proposalId);
    if (rootId && !records.ownRecord(rootId)) throw hostError('binding_not_found');
    return proposalId;
  };
  function checkedOutput(rootId: unknown, path: unknown) {
    if (!isSafeRelativePath(path)) throw hostError('outputs_request_invalid');
    return { rootId: checkedRoot(rootId, 'outputs_request_invalid'), path };
  }

  return {
    rows,
    collectRecoverabilityRow,
    noteRefusedOutputs,
    factsOf: (runId: string): SourceWriteFacts[] => [...(commandFacts.get(runId)?.values() ?? [])],

    /** For an older Runner, whose rows don't name their folders. Never fails. */
    async learnRunRoots(rpc: LocalRunnerRpcClient): Promise<void> {
      const options = { timeoutMs: timings.healthTimeoutMs };
      const answer = await rpc.request('agent.list', { limit: 50 }, options).catch(() => null);
      const listed = own(object(answer) ?? {}, 'runs');
      for (const row of Array.isArray(listed) ? listed : []) {
        const run = sanitizeLocalAgentRun(row);
        runFolders.learn(run?.runId, run?.rootId);
      }
    },

    listHeldDeletions: (root: unknown) =>
      call(async () => {
        const rootId = checkedRoot(root);
        const batches = (await heldBatches({ rootId })).slice(0, 64).filter(batch => batch.rootId === rootId);
        for (const { batchId } of batches) objectRoots.set(batchId, rootId);
        return batches;
      }, 'held_deletions_failed'),

    /** The window sends an id alone: the list and its digest are the Runner's own, read a moment before the box. */
    confirmHeldDeletions: (asked: unknown) =>
      call(async () => {
        const batchId = checkedBatch(asked);
        const batch = (await heldBatches({})).find(one => one.batchId === batchId);
        if (!batch || !records.ownRecord(batch.rootId)) throw hostError('held_deletions_not_found');
        if (!confirmHeldDeletion) throw hostError('held_deletions_confirmation_unavailable');
        const { rootId, runId, count, paths, listDigest } = batch;
        const connection = link.current();
        const folder = records.hostRecord(rootId)?.label ?? null;
        const outcome = await confirmHeldDeletion({ count, paths, folder });
        if (outcome !== 'confirmed') throw hostError(OUTCOME_CODES[outcome] ?? 'held_deletions_dialog_cancelled');
        // The box may have stood open while the person signed out or unbound the folder.
        if (link.current() !== connection || !records.ownRecord(rootId)) throw hostError('held_deletions_not_found');
        records.requireFolder(rootId);
        const decision = decisionOf(
          await ask('sourceWrite.confirmDeletions', { batchId, listDigest }, 120_000),
          batchId,
        );
        log.info(
          `Held deletion batch ${batchId}: confirmed (${decision.deleted.length} deleted, ${decision.conflicts.length} kept as conflicts).`,
        );
        hint(rootId, runId, 'held_deletions');
        return decision;
      }, 'held_deletions_failed'),

    discardHeldDeletions: (asked: unknown) =>
      call(async () => {
        const batchId = checkedBatch(asked);
        const decision = decisionOf(await ask('sourceWrite.discardDeletions', { batchId }), batchId);
        hintOf(batchId, null, 'held_deletions');
        return decision;
      }, 'held_deletions_failed'),

    listProposals: (root: unknown) =>
      call(async () => {
        const rootId = checkedRoot(root);
        const proposals = sanitizeProtectedProposalList(await ask('proposals.list', { rootId }));
        const own = proposals.filter(proposal => proposal.rootId === rootId);
        for (const { proposalId } of own) objectRoots.set(proposalId, rootId);
        return own;
      }, 'proposals_failed'),

    getProposal: (asked: unknown) =>
      call(async () => {
        const detail = sanitizeProtectedProposalDetail(
          await ask('proposals.get', { proposalId: checkedProposal(asked) }),
        );
        if (!detail || !records.ownRecord(detail.rootId)) throw hostError('proposal_answer_invalid');
        return detail;
      }, 'proposals_failed'),

    applyProposal: (asked: unknown) =>
      call(async () => {
        const proposalId = checkedProposal(asked);
        const rootId = objectRoots.get(proposalId);
        if (rootId) records.requireFolder(rootId);
        const path = own(object(await ask('proposals.apply', { proposalId })) ?? {}, 'path');
        hintOf(proposalId, null, 'proposals');
        return { proposalId, decision: 'applied' as const, path: isSafeRelativePath(path) ? path : null };
      }, 'proposals_failed'),

    discardProposal: (asked: unknown) =>
      call(async () => {
        const proposalId = checkedProposal(asked);
        await ask('proposals.discard', { proposalId });
        hintOf(proposalId, null, 'proposals');
        return { proposalId, decision: 'discarded' as const };
      }, 'proposals_failed'),

    listOutputs: (root: unknown) =>
      call(async () => {
        const rootId = checkedRoot(root);
        const answer = await ask('outputs.list', { rootId });
        const outputs = sanitizeOutputDirList(answer);
        const originals = sanitizeOutputOriginalsList(answer);
        const taken = new Set([...outputs, ...originals].map(({ path }) => path));
        const free = [...(offered.get(rootId) ?? [])].filter(path => !taken.has(path)).sort();
        return { outputs, offered: free.slice(0, 64), ...(originals.length > 0 && { originals }) };
      }, 'outputs_failed'),

    /** Only what the Runner kept a command from, or what the person guarded and opens again. */
    registerOutput: (root: unknown, asked: unknown) =>
      call(async () => {
        const { rootId, path } = checkedOutput(root, asked);
        const isGuarded = async () =>
          sanitizeOutputOriginalsList(await ask('outputs.list', { rootId })).some(one => one.path === path);
        if (!offered.get(rootId)?.has(path) && !(await isGuarded())) throw hostError('outputs_register_not_offered');
        const answer = object(await ask('outputs.register', { rootId, path })) ?? {};
        offered.get(rootId)?.delete(path);
        hint(rootId, null, 'outputs');
        const told = own(answer, 'path');
        return { path: isSafeRelativePath(told) ? told : path, added: own(answer, 'added') !== false };
      }, 'outputs_failed'),

    /** From then on it is the person's own material. */
    unregisterOutput: (root: unknown, asked: unknown) =>
      call(async () => {
        const output = checkedOutput(root, asked);
        const answer = object(await ask('outputs.unregister', output)) ?? {};
        hint(output.rootId, null, 'outputs');
        return { path: output.path, removed: own(answer, 'removed') === true };
      }, 'outputs_failed'),

    /** Of a folder that was unbound: what would undo the work in it. The folder's own files stay. */
    purgeRevertData: (rootId: unknown) =>
      call(async () => {
        if (!isLocalRootId(rootId)) throw hostError('binding_root_invalid');
        const purge = sanitizeRevertDataPurge(
          await ask('binding.purgeRevertData', { rootId, confirm: true }, 120_000),
          rootId,
        );
        if (!purge) throw hostError('purge_answer_invalid');
        offered.delete(rootId);
        log.info(
          `Revert data of a revoked folder deleted (${purge.droppedRuns} runs dropped, ${purge.keptRuns} kept).`,
        );
        return purge;
      }, 'purge_failed'),

    /** When a folder is unbound. */
    forgetFolder: (rootId: string) => void offered.delete(rootId),
  };
}

function recoverabilityOf(kind: string): RecoverabilityHint {
  if (kind.startsWith('source_write.deletions')) return 'held_deletions';
  if (kind.startsWith('protected_proposal.')) return 'proposals';
  return kind.startsWith('outputs.') ? 'outputs' : 'command_facts';
}
