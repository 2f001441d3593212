/** What was changed in a bound folder, how each file differs, and undoing it. */
import { recoverabilityIn } from '../../../core-contracts/runner/files/recoverability.ts';
import {
  buildLocalRevertArgs,
  buildLocalRevertExecuteArgs,
  type LocalRevertResult,
  type LocalRunChanges,
  sanitizeFileDiff,
  sanitizeRevertResult,
  sanitizeRunChanges,
  sanitizeUnsandboxedRequest,
  type UnsandboxedRequest,
} from '../../../core-contracts/runner/files/runChanges.ts';
import { runNotesOf } from '../../../core-contracts/runner/files/runNotes.ts';
import { isLocalRootId, isOpaqueRunnerId, isSafeRelativePath } from '../../../core-contracts/runner/forms.ts';
import {
  LOCAL_RUNNER_EVENT_CHANNELS,
  type LocalRunnerChangesHint,
} from '../../../core-contracts/runner/runs/eventChannels.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { int, object } from '../../../shared/reading/values.ts';
import type { RunChangesWithFacts } from '../../../window-contract/requests/runner/runner.ts';
import type { RowHandlers } from '../connection/eventIntake.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import type { LocalRunnerRpcClient } from '../connection/rpcClient.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';
import type { FolderRecords } from '../folders/folderRecords.ts';
import type { RunFolders } from '../folders/runFolders.ts';
import { localFileChangeEvent } from './fileChangeEvent.ts';
import type { Recoverability } from './recoverability.ts';

export interface RunChangesOptions {
  link: Pick<RunnerLink, 'current' | 'onConnected'>;
  records: Pick<FolderRecords, 'ownRecord' | 'requireFolder'>;
  runFolders: RunFolders;
  recoverability: Pick<Recoverability, 'collectRecoverabilityRow' | 'factsOf' | 'learnRunRoots' | 'noteRefusedOutputs'>;
  /** The number of the newest row that is known, where the Runner told one. */
  headSeq(): number | null;
  emit(channel: string, payload: unknown): void;
  clock?: Clock;
  log: Pick<Log, 'info'>;
}

const RUNS = 20;
const PAGE = 1_000;
const PAGES = 10;
const REVERT_TIMEOUT = { timeoutMs: 60_000 };
const COMPLETED_CONFLICTS = 20;
/** A run may write hundreds of files a second. */
const HINT_EVERY_MS = 1_000;
const UNSUPPORTED = 'runner_method_unsupported';
const sequence = int(0);

export function createRunChanges(options: RunChangesOptions) {
  const { link, records, runFolders, recoverability, headSeq, emit, clock = systemClock, log } = options;
  const unsandboxed = new Map<string, UnsandboxedRequest>();
  const hints = new Map<string, LocalRunnerChangesHint>();

  /** The older method, for a Runner that doesn't know the newer one. */
  const orElse = async (newer: () => Promise<unknown>, older: () => Promise<unknown>) => {
    try {
      return await newer();
    } catch (error) {
      if (codeOfFailure(error, '') !== UNSUPPORTED) throw error;
      return older();
    }
  };
  function checkedRoot(rootId: unknown, code = 'binding_root_invalid'): string {
    if (!isLocalRootId(rootId)) throw hostError(code);
    if (!records.ownRecord(rootId)) throw hostError('binding_not_found');
    return rootId;
  }
  /** Only what a person is shown: the facts themselves may be longer than the changes. */
  function withCommandFacts(run: LocalRunChanges): RunChangesWithFacts {
    const commands = recoverability.factsOf(run.runId);
    const of = recoverabilityIn(commands);
    const files = run.files.map(file => {
      const told = of(file.path);
      return told === 'unknown' ? file : { ...file, recoverability: told };
    });
    return { ...run, files, notes: runNotesOf(commands) };
  }

  async function changedRuns(rootId: string): Promise<LocalRunChanges[]> {
    const { rpc } = requireConnection(link);
    try {
      const listed = own(object(await rpc.request('changes.list', { rootId, limit: RUNS })) ?? {}, 'runs');
      const runs = (Array.isArray(listed) ? listed : []).map(run => sanitizeRunChanges(run));
      return runs
        .filter(run => run !== null)
        .map(run => {
          // The rows about it may not have said where it worked.
          runFolders.learn(run.runId, rootId);
          recoverability.noteRefusedOutputs(run.runId, rootId);
          return run;
        });
    } catch (error) {
      if (codeOfFailure(error, '') !== UNSUPPORTED) throw error;
      return changesFromEvents(rpc, rootId);
    }
  }

  /** From the newest rows of the ledger: an older Runner keeps no list. */
  async function changesFromEvents(rpc: LocalRunnerRpcClient, rootId: string): Promise<LocalRunChanges[]> {
    const runs = new Map<string, RunInLedger>();
    const withFacts = new Set<string>();
    let afterSeq = Math.max(0, (headSeq() ?? 0) - PAGE * PAGES);
    const runOf = (runId: string): RunInLedger => {
      const run = runs.get(runId) ?? { seenAt: afterSeq, startedAt: null, finishedAt: null, files: new Map() };
      runs.set(runId, run);
      return run;
    };
    for (let page = 0; page < PAGES; page++) {
      const answer = object(await rpc.request('events.list', { afterSeq, limit: PAGE })) ?? {};
      const rows = [own(answer, 'rows'), own(answer, 'events')].find(Array.isArray) ?? [];
      for (const row of rows) {
        const given = object(row) ?? {};
        afterSeq = Math.max(afterSeq, sequence(own(given, 'sequence')) ?? 0);
        if (recoverability.collectRecoverabilityRow(row)) {
          const runId = own(given, 'runId');
          if (own(given, 'kind') === 'source_write.changes' && isOpaqueRunnerId(runId)) withFacts.add(runId);
          continue;
        }
        const event = localFileChangeEvent(row);
        if (event?.rootId !== rootId || event.source !== 'broker' || event.runId === null) continue;
        const run = runOf(event.runId);
        const at = own(given, 'occurredAt') ?? own(given, 'at');
        if (typeof at === 'string' && Number.isFinite(Date.parse(at))) {
          run.startedAt ??= at;
          run.finishedAt = at;
        }
        for (const { path, kind, revision } of event.changes) {
          const stays = run.files.get(path)?.action === 'created' && kind !== 'deleted';
          run.files.set(path, { path, action: stays ? 'created' : kind, revision });
        }
        runFolders.learn(event.runId, rootId);
      }
      if (rows.length < PAGE) break;
    }
    const unplaced = [...withFacts].filter(runId => !runs.has(runId));
    if (unplaced.some(runId => runFolders.rootOf(runId) === null)) await recoverability.learnRunRoots(rpc);
    for (const runId of unplaced) {
      if (runFolders.rootOf(runId) !== rootId) continue;
      const facts = recoverability.factsOf(runId);
      Object.assign(runOf(runId), { startedAt: facts[0]?.at ?? null, finishedAt: facts.at(-1)?.at ?? null });
    }
    for (const runId of withFacts) if (runs.has(runId)) recoverability.noteRefusedOutputs(runId, rootId);
    return [...runs]
      .sort(([, left], [, right]) => right.seenAt - left.seenAt)
      .slice(0, RUNS)
      .map(([runId, { startedAt, finishedAt, files }]) =>
        sanitizeRunChanges({ runId, startedAt, finishedAt, files: [...files.values()] }),
      )
      .filter(run => run !== null);
  }

  async function fileDiff(rootId: string, runId: string, path: string) {
    const { rpc } = requireConnection(link);
    const answer = await orElse(
      () => rpc.request('changes.diff', { rootId, runId, path }),
      async () => {
        const scope = { kind: 'paths', paths: [path] };
        const preview = object(await rpc.request('revert.preview', { rootId, targetRunId: runId, scope })) ?? {};
        const files = own(preview, 'files');
        const file = (Array.isArray(files) ? files : []).find(one => isRecord(one) && own(one, 'path') === path);
        const threeWay = object(own(object(file) ?? {}, 'threeWay'));
        if (!threeWay) throw hostError('runner_diff_unavailable');
        const side = (key: string) => own(object(own(threeWay, key)) ?? {}, 'text') ?? null;
        return { path, before: side('beforeRun'), after: side('runOutput'), current: side('current') };
      },
    );
    const diff = sanitizeFileDiff(answer, path);
    if (!diff) throw hostError('runner_diff_invalid');
    return diff;
  }

  async function revert(rootId: string, runId: string, paths: string[] | null): Promise<LocalRevertResult> {
    const { rpc } = requireConnection(link);
    const answer = await orElse(
      () => rpc.request('revert.execute', buildLocalRevertExecuteArgs(rootId, runId, paths), REVERT_TIMEOUT),
      () => rpc.request('changes.revert', buildLocalRevertArgs(rootId, runId, paths), REVERT_TIMEOUT),
    );
    const result = sanitizeRevertResult(answer);
    const bare = result.conflicts.filter(({ base, runOutput, current }) => (base ?? runOutput ?? current) === null);
    for (const conflict of bare.slice(0, COMPLETED_CONFLICTS)) {
      const diff = await fileDiff(rootId, runId, conflict.path).catch(() => null);
      if (diff) Object.assign(conflict, { base: diff.before, runOutput: diff.after, current: diff.current });
    }
    return result;
  }

  /** At once, and then no oftener than once a second for a folder. */
  function tell(changed: LocalRunnerChangesHint) {
    const { rootId } = changed;
    const isWaiting = hints.has(rootId);
    hints.set(rootId, changed);
    if (isWaiting) return;
    emit(LOCAL_RUNNER_EVENT_CHANNELS.changes, changed);
    clock.after(HINT_EVERY_MS, () => {
      const last = hints.get(rootId);
      hints.delete(rootId);
      if (last && last !== changed) tell(last);
    });
  }

  const rows: RowHandlers = {
    'file.changed'({ row }, { isHistory }) {
      const event = localFileChangeEvent(row);
      if (!event) return;
      runFolders.learn(event.runId, event.rootId);
      if (!isHistory) tell({ rootId: event.rootId, runId: event.runId, source: event.source });
    },
    /** How an older Runner asks to leave the sandbox. */
    'approval.requested'({ local }, { afterHistory }) {
      const request = sanitizeUnsandboxedRequest(local);
      if (!request) return;
      const { approvalId } = request;
      unsandboxed.set(approvalId, request);
      // Most of what comes again was answered long ago.
      afterHistory(() => {
        if (unsandboxed.get(approvalId) === request) emit(LOCAL_RUNNER_EVENT_CHANNELS.approvalRequested, request);
      });
    },
    'approval.decided'({ local }) {
      const approvalId = own(local, 'approvalId');
      dropUnsandboxed(request => request.approvalId === approvalId);
    },
  };

  function dropUnsandboxed(belongs: (request: UnsandboxedRequest) => boolean) {
    const gone = [...unsandboxed.values()].filter(belongs);
    for (const { approvalId } of gone) unsandboxed.delete(approvalId);
    if (gone.length > 0) emit(LOCAL_RUNNER_EVENT_CHANNELS.approvalRequested, null);
  }

  // What an earlier Runner asked nobody waits for any more.
  link.onConnected(() => dropUnsandboxed(() => true));

  return {
    rows,
    listChanges: (rootId: unknown) =>
      call(async () => (await changedRuns(checkedRoot(rootId))).map(withCommandFacts), 'changes_failed'),
    countChanges: (rootId: unknown) =>
      call(async () => {
        const runs = await changedRuns(checkedRoot(rootId));
        return runs.map(({ runId, files }) => ({
          runId,
          files: files.filter(({ state }) => state !== 'reverted').length,
        }));
      }, 'changes_failed'),

    fileDiff: (rootId: unknown, runId: unknown, path: unknown) =>
      call(() => {
        if (!isOpaqueRunnerId(runId) || !isSafeRelativePath(path)) throw hostError('diff_request_invalid');
        return fileDiff(checkedRoot(rootId, 'diff_request_invalid'), runId, path);
      }, 'diff_failed'),

    /** Null undoes all that the run changed; a missing list is a mistake. */
    revert: (rootId: unknown, runId: unknown, paths: string[] | null) =>
      call(() => {
        if (!isOpaqueRunnerId(runId)) throw hostError('revert_request_invalid');
        const checked = checkedRoot(rootId, 'revert_request_invalid');
        records.requireFolder(checked);
        return revert(checked, runId, paths);
      }, 'revert_failed'),

    pendingUnsandboxed: () => [...unsandboxed.values()],
    dropUnsandboxed,
    /** Refuses, whatever was clicked: leaving the sandbox needs a box of the system, which these never had. */
    decideUnsandboxed: (approvalId: unknown, { approve }: { approve: boolean }) =>
      call(async () => {
        const request = unsandboxed.get(String(approvalId));
        if (!request) throw hostError('approval_not_found');
        if (approve) {
          log.info(`Legacy one-shot approval ${approvalId}: approve refused (no native confirmation path).`);
          throw hostError('approval_native_confirmation_required');
        }
        const denial = { approvalId, rootId: request.rootId, approve: false };
        await orElse(
          () => requireConnection(link).rpc.request('approval.decide', denial),
          async () => null,
        );
        dropUnsandboxed(one => one === request);
        log.info(`Legacy one-shot approval ${approvalId}: denied.`);
        return { approvalId: request.approvalId, decision: 'deny' as const };
      }, 'approval_failed'),
  };
}

interface RunInLedger {
  seenAt: number;
  startedAt: string | null;
  finishedAt: string | null;
  files: Map<string, { path: string; action: string; revision: string | null }>;
}
