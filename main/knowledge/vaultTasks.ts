/** Carries out what Core asks of a vault: to list it, to read notes, and to write them. */
import {
  vaultDeviceRoutes as routes,
  VAULT_LEASE_ID,
  VAULT_LIMITS,
  VAULT_READ_TASK_KINDS,
  VAULT_TASK_ID,
  VAULT_WRITE_TASK_KINDS,
} from '../../core-contracts/knowledge/vault.ts';
import type { Clock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import type { VaultSyncUpdate, VaultTaskRecord } from '../../window-contract/requests/vault.ts';
import { bindLease, runLeased } from '../device-node/leasedTask.ts';
import { fileHashCacheKey, type PersistentFileHashCache } from '../shared/files/fileHashCache.ts';
import type { VaultGrants } from './vaultGrants.ts';
import { VaultSyncError } from './vaultPaths.ts';
import { enumerateVault, readVaultBatch, type VaultBatch } from './vaultReads.ts';
import { executeVaultWrites, parseVaultWriteItems, type VaultWritePorts } from './vaultWrites.ts';

export interface VaultTasksOptions extends Pick<VaultWritePorts, 'trashItem'> {
  grants: Pick<VaultGrants, 'rootFor'>;
  hashCache: Pick<PersistentFileHashCache, 'scope' | 'replace'>;
  deviceNodeId(): string;
  ownerKey(): string | null;
  coreRequest(method: string, path: string, body: unknown, timeoutMs?: number): Promise<unknown>;
  /** The person has switched it off since Core handed the notes out. */
  isWritingOff(sourceId: string): boolean;
  emit(update: VaultSyncUpdate): void;
  /** What became of it, for the list. */
  ended(sourceId: string, task: VaultTaskRecord): void;
  clock: Clock;
  log: Pick<Log, 'info' | 'warn'>;
}

interface BoundTask {
  taskId: string;
  kind: string;
  sourceId: string;
  lease: JsonRecord;
  args: JsonRecord;
}

export const vaultCacheScope = (rootHash: string) => `vault:${rootHash}`;
const UPLOAD_MS = 120_000;
const WRITTEN_MS = 60_000;
const recordIn = (value: unknown): JsonRecord => (isRecord(value) ? value : {});
const number = (value: unknown) => (typeof value === 'number' && value > 0 ? value : undefined);

export function createVaultTasks(options: VaultTasksOptions) {
  const { grants, hashCache, deviceNodeId, ownerKey, coreRequest, emit, ended, trashItem, clock, log } = options;

  /** Null when the parts of the work do not belong together, or not to this computer. */
  function bind(work: JsonRecord, kinds: readonly string[]): BoundTask | null {
    const bound = bindLease(work);
    if (!bound) return null;
    const { task, lease } = bound;
    const { taskId, leaseId } = lease;
    const [kind, sourceId, args] = [own(task, 'kind'), own(task, 'sourceId'), recordIn(own(work, 'arguments'))];
    const isIts =
      VAULT_TASK_ID.test(taskId) &&
      VAULT_LEASE_ID.test(leaseId) &&
      own(task, 'nodeId') === deviceNodeId() &&
      own(task, 'generation') === lease.generation &&
      own(task, 'fence') === lease.fence &&
      typeof kind === 'string' &&
      kinds.includes(kind) &&
      typeof sourceId === 'string' &&
      own(args, 'sourceId') === sourceId;
    return isIts ? { taskId, kind, sourceId, lease: { ...lease }, args } : null;
  }

  interface Work<Result> {
    beat: string;
    fail: string;
    rejected: string;
    beatFailed: string;
    execute(root: () => string): Promise<Result>;
    complete(result: Result): Promise<unknown>;
    /** Of the answer to the receipt, and of what was done. */
    summary(answer: unknown, result: Result): JsonRecord;
    /** The notes whose texts left this computer. */
    paths?(result: Result): readonly string[];
    /** What is done is done, also when Core has not said that it knows. */
    standsAlone: boolean;
  }

  async function run<Result>({ taskId, kind, sourceId, lease, args }: BoundTask, work: Work<Result>): Promise<void> {
    const owner = ownerKey();
    const rootHash = String(own(args, 'rootHash') ?? '');
    /** Nothing is read, sent or written once the grant has ended, or for another account. */
    const root = () => {
      if (ownerKey() !== owner) {
        throw new VaultSyncError('vault_not_authorized_on_device', 'The signed-in account changed.');
      }
      // What was written before may always be taken back.
      if (kind === 'vault.write' && options.isWritingOff(sourceId)) {
        throw new VaultSyncError('vault_not_authorized_on_device', 'Writing to this vault was switched off.');
      }
      return grants.rootFor(rootHash, sourceId);
    };
    /** A receipt of one account is no business of the next. */
    const tell = async (path: string, body: unknown, timeoutMs?: number) => {
      if (ownerKey() !== owner) throw new VaultSyncError('vault_account_changed', 'The signed-in account changed.');
      return coreRequest('POST', path, body, timeoutMs);
    };
    const codeOf = (error: unknown) => (error instanceof VaultSyncError ? error.code : 'vault_task_failed');
    let answer: unknown;
    let result: Result | undefined;
    emit({ sourceId, phase: 'task_started', kind });
    const end = await runLeased<Result>({
      clock,
      beatMs: VAULT_LIMITS.heartbeatMs,
      async execute() {
        result = await work.execute(root);
        return result;
      },
      checkpoint: () => void root(),
      beat: () => tell(work.beat, lease),
      onBeatRefused: error => log.warn(`${work.beatFailed}: ${messageOf(error)}`),
      async complete(given) {
        answer = await work.complete(given);
      },
      fail: error => tell(work.fail, { lease, failureCode: codeOf(error) }),
    });
    if (ownerKey() !== owner) return;
    const at = new Date(clock.now()).toISOString();
    if (end.kind === 'completed' || (end.kind === 'unconfirmed' && work.standsAlone)) {
      const summary = work.summary(answer, result!);
      ended(sourceId, { kind, outcome: 'succeeded', failureCode: null, at });
      const paths = work.paths?.(result!) ?? [];
      emit({ sourceId, phase: 'task_succeeded', kind, summary, ...(paths.length > 0 && { paths }) });
      log.info(`Obsidian vault task ${taskId} (${kind}) completed${work.standsAlone ? `: ${counted(summary)}` : ''}`);
      return;
    }
    if (end.kind === 'failed' && end.unreported !== undefined)
      log.warn(`${work.rejected}: ${messageOf(end.unreported)}`);
    const failureCode = codeOf(end.error);
    ended(sourceId, { kind, outcome: 'failed', failureCode, at });
    emit({ sourceId, phase: 'task_failed', kind, failureCode });
    log.warn(`Obsidian vault task ${taskId} (${kind}) failed closed: ${failureCode}`);
  }
  const counted = ({ written, conflicts, failed }: JsonRecord) =>
    `${written} written, ${conflicts} conflicts, ${failed} failed`;

  async function execute(work: JsonRecord): Promise<void> {
    const task = bind(work, VAULT_READ_TASK_KINDS);
    if (!task) return log.warn('Core vault work binding is invalid; ignoring it.');
    const { lease, args, taskId: vaultTaskId } = task;
    const isList = task.kind === 'vault.enumerate';
    const send = isList ? routes.enumerate : routes.readBatch;
    await run<JsonRecord>(task, {
      beat: routes.heartbeat.path({ vaultTaskId }),
      fail: routes.fail.path({ vaultTaskId }),
      rejected: 'Obsidian vault failure receipt was rejected',
      beatFailed: 'Obsidian vault heartbeat failed',
      async execute(root) {
        if (!isList) {
          const wanted = own(args, 'files');
          const { files, missing } = await readVaultBatch(root(), Array.isArray(wanted) ? wanted.filter(isRecord) : []);
          return { files, missing };
        }
        const scope = vaultCacheScope(String(own(args, 'rootHash')));
        const { fileBytes, manifestEntries } = recordIn(own(args, 'limits'));
        const limits = { fileBytes: number(fileBytes), manifestEntries: number(manifestEntries) };
        const found = await enumerateVault(root(), limits, hashCache.scope(scope), () => void root());
        // Of a vault that was disconnected meanwhile nothing is kept.
        root();
        const entries = found.manifest.map(
          one => [fileHashCacheKey(one.path, one.size, one.mtimeMs), one.contentHash] as const,
        );
        hashCache.replace(scope, entries);
        return { ...found };
      },
      complete: result => coreRequest('POST', send.path({ vaultTaskId }), { lease, ...result }, UPLOAD_MS),
      paths: ({ files }) => (files as VaultBatch['files'] | undefined)?.map(({ path }) => path) ?? [],
      summary: answer => recordIn(own(recordIn(answer), 'summary')),
      standsAlone: false,
    });
  }

  async function executeWrite(work: JsonRecord): Promise<void> {
    const task = bind(work, VAULT_WRITE_TASK_KINDS);
    if (!task) return log.warn('Core vault write work binding is invalid; ignoring it.');
    const { lease, args, taskId: vaultTaskId } = task;
    await run(task, {
      beat: routes.writeHeartbeat.path({ vaultTaskId }),
      fail: routes.writeFail.path({ vaultTaskId }),
      rejected: 'Obsidian vault write failure receipt was rejected',
      beatFailed: 'Obsidian vault write heartbeat failed',
      async execute(root) {
        const items = parseVaultWriteItems(own(args, 'writes'));
        if (!items) throw new VaultSyncError('vault_write_task_invalid', 'VeskBrell sent an invalid write task.');
        const folder = root();
        if (!trashItem && items.some(one => one.mode === 'remove')) {
          throw new VaultSyncError('vault_trash_unavailable', 'The Trash is not available.');
        }
        return executeVaultWrites(folder, items, { trashItem, checkpoint: () => void root() });
      },
      complete: results =>
        coreRequest('POST', routes.writeComplete.path({ vaultTaskId }), { lease, results }, WRITTEN_MS),
      summary(_answer, results) {
        const count = (outcome: string) => results.filter(one => one.outcome === outcome).length;
        return { written: count('written'), conflicts: count('conflict'), failed: count('failed') };
      },
      standsAlone: true,
    });
  }

  return { execute, executeWrite };
}
