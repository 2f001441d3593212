/** The bound folders as this application knows them, and who may use which. */
import { homedir } from 'node:os';
import { isAbsolute, join, normalize } from 'node:path';
import { policyFromLegacyPreset } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import { sanitizeRunnerBinding } from '../../../core-contracts/runner/binding.ts';
import { LOCAL_RUNNER_EVENT_CHANNELS } from '../../../core-contracts/runner/runs/eventChannels.ts';
import { CoalescedFlight } from '../../../shared/coalescedFlight.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { displayPath } from '../../shared/files/fileNames.ts';
import { createFolderSight, isChosenFolder } from '../../shared/files/folderIdentity.ts';
import { hostError } from '../connection/hostError.ts';
import type { RunnerLink } from '../connection/runnerLink.ts';
import { type LocalRunnerBindingRecord, normalizeRecord } from './bindingRecord.ts';
import type { LocalRunnerHostStore } from './hostStore.ts';

export interface FolderRecordsOptions {
  store: Pick<LocalRunnerHostStore, 'getBindings' | 'setBindings'>;
  link: Pick<RunnerLink, 'current'>;
  timings: { healthTimeoutMs: number };
  /** Names the signed-in account; null while nobody is. */
  ownerKey(): string | null;
  /** Whether the application made this folder for its project. */
  isAutoCreated?(rootId: string): boolean;
  emit(channel: string, payload: unknown): void;
  home?: string;
}

export type FolderRecords = ReturnType<typeof createFolderRecords>;

const isBound = (row: unknown): row is JsonRecord => isRecord(row) && own(row, 'state') !== 'revoked';

export function createFolderRecords(options: FolderRecordsOptions) {
  const { store, link, timings, ownerKey, isAutoCreated = () => false, emit, home = homedir() } = options;
  const refreshes = new CoalescedFlight();

  const all = () => store.getBindings().map(normalizeRecord);
  const hostRecord = (rootId: string) => all().find(record => record.rootId === rootId) ?? null;
  /** Also records without an account, which older builds wrote. */
  const isOwn = ({ ownerKey: owner }: LocalRunnerBindingRecord) => owner === undefined || owner === ownerKey();

  function absoluteRootOf(shown: string | null): string | null {
    if (!shown) return null;
    if (shown === '~') return home;
    if (shown.startsWith('~/')) return normalize(join(home, shown.slice(2)));
    return isAbsolute(shown) ? normalize(shown) : null;
  }
  /** Reads, changes and writes in one turn, whatever happened meanwhile. A folder that was unbound stays so. */
  function change(rootId: string, changes: Partial<LocalRunnerBindingRecord>): LocalRunnerBindingRecord | null {
    const items = store.getBindings();
    if (!items.some(item => item.rootId === rootId)) return null;
    store.setBindings(items.map(item => (item.rootId === rootId ? { ...item, ...changes } : item)));
    return hostRecord(rootId);
  }
  /** Whether the folder that was bound is in its place, and no other one. */
  function isThere({ rootId, displayPath: shown, root }: LocalRunnerBindingRecord): boolean {
    const path = absoluteRootOf(shown);
    return path !== null && isChosenFolder(path, root, now => void change(rootId, { root: now }));
  }

  const sight = createFolderSight(path => {
    for (const record of all()) if (!record.root?.born && absoluteRootOf(record.displayPath) === path) isThere(record);
    emitBindings();
  });
  const isSeen = ({ displayPath: shown, root }: LocalRunnerBindingRecord) =>
    sight(absoluteRootOf(shown) ?? '', root).isThere;

  function summary(record: LocalRunnerBindingRecord): LocalRunnerBindingSummary {
    const {
      ownerKey: _,
      ownerNodeId: __,
      protectedPathsRevision: ___,
      toolchainProfileId: ____,
      root,
      ...shown
    } = record;
    const { policy } = record;
    return {
      ...shown,
      policy: policy ?? policyFromLegacyPreset(record.preset),
      // What the folder itself states wins.
      dataPolicy: policy?.dataPolicy ?? record.dataPolicy,
      ...(isAutoCreated(record.rootId) && { autoCreated: true }),
      ...(!isSeen(record) && { isAway: true }),
    };
  }
  /** Those of somebody else are no business of the window: it could only show where they are. */
  const summaries = () => all().filter(isOwn).map(summary);
  const emitBindings = () => emit(LOCAL_RUNNER_EVENT_CHANNELS.bindings, summaries());

  const ofProject = (projectId: string | null) =>
    projectId ? (all().find(record => record.projectId === projectId && isOwn(record)) ?? null) : null;

  async function refreshOnce(): Promise<void> {
    const rpc = link.current()?.rpc;
    if (!rpc || rpc.closed) return;
    const known = new Set(store.getBindings().map(({ rootId }) => rootId));
    const answer = await rpc.request('binding.list', {}, { timeoutMs: timings.healthTimeoutMs }).catch(() => null);
    // Without a list nothing is known. Taken for an empty one, it would cost every folder its record.
    const listed = isRecord(answer) ? own(answer, 'bindings') : undefined;
    if (!Array.isArray(listed)) return;
    const byRoot = new Map(listed.filter(isBound).map(row => [own(row, 'rootId'), sanitizeRunnerBinding(row)]));
    store.setBindings(
      store.getBindings().flatMap(item => {
        const row = byRoot.get(item.rootId);
        // One that was bound while the Runner answered is not in its list yet.
        if (row === undefined) return known.has(item.rootId) ? [] : [item];
        // It is bound, though a newer Runner says more of it than reads here.
        if (row === null) return [item];
        const { generation, editStrategy, manifest, state, protectedPathsRevision } = row;
        const core = state && {
          attached: state === 'attached',
          ...(row.workspaceBindingId && { workspaceBindingId: row.workspaceBindingId }),
          ...(row.storageLocation && { storageLocation: row.storageLocation }),
          ...(row.projectId && { projectId: row.projectId }),
        };
        return [
          {
            ...item,
            generation,
            editStrategy,
            ...(manifest && { manifest }),
            ...core,
            ...(protectedPathsRevision !== null && { protectedPathsRevision }),
          },
        ];
      }),
    );
    emitBindings();
  }

  return {
    all,
    /** Whoever is signed in: where that matters, ask `isOwn` or `ownRecord`. */
    hostRecord,
    isOwn,
    ownRecord(rootId: string): LocalRunnerBindingRecord | null {
      const record = hostRecord(rootId);
      return record && isOwn(record) ? record : null;
    },
    /** For what the Runner asks: the account that bound the folder must be the one that is signed in. */
    isStrictlyOwn: ({ ownerKey: owner }: LocalRunnerBindingRecord) => owner !== undefined && owner === ownerKey(),
    add(record: LocalRunnerBindingRecord): void {
      const others = store.getBindings().filter(({ rootId }) => rootId !== record.rootId);
      store.setBindings([...others, { ...record }]);
    },
    change,
    isThere,
    /** Asked before its files are read or changed: throws unless it is the account's own, and there itself. */
    requireFolder(rootId: string): void {
      const record = hostRecord(rootId);
      if (!record || !isOwn(record)) throw hostError('binding_not_found');
      if (!isThere(record)) throw hostError('binding_root_unavailable');
    },
    remove(rootId: string): void {
      store.setBindings(store.getBindings().filter(item => item.rootId !== rootId));
    },
    summary,
    summaries,
    emitBindings,
    absoluteRootOf,
    displayPathOf: (path: string) => displayPath(path, home),
    /** Null also while the folder is not in its place: whoever asks wants to work there. */
    rootIdForProject(projectId: string | null): string | null {
      const record = ofProject(projectId);
      return record && isThere(record) ? record.rootId : null;
    },
    bindingForProject(projectId: string | null): LocalRunnerBindingSummary | null {
      const record = ofProject(projectId);
      return record && summary(record);
    },
    /** The folder itself, for the account that bound it and for the main process alone. */
    rootPathOf(rootId: string): string | null {
      const record = hostRecord(rootId);
      return record && isOwn(record) && isThere(record) ? absoluteRootOf(record.displayPath) : null;
    },
    rootPathForProject: (projectId: string | null) => absoluteRootOf(ofProject(projectId)?.displayPath ?? null),
    /** Null when no folder is bound to the project. */
    isRootThere(projectId: string | null): boolean | null {
      const record = ofProject(projectId);
      return record && isThere(record);
    },
    projectFolderWritable(projectId: string | null): boolean {
      const record = ofProject(projectId);
      return record !== null && ['workspace_write', 'unsandboxed'].includes(summary(record).policy.scope);
    },
    /** After each connection, and when the Runner says that something changed. Never fails. */
    refreshBindings: () => refreshes.run(refreshOnce),
  };
}
