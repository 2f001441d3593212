/** Binds folders that the person picks, moves them to another place and lets them go. Nothing of their content is uploaded. */

import { homedir } from 'node:os';
import { basename, isAbsolute, resolve } from 'node:path';
import {
  buildLocalWorkspaceBindingRebind,
  buildLocalWorkspaceBindingRevoke,
  localWorkspaceBindingPath,
} from '../../../core-adapter/projects/localWorkspaceBinding.ts';
import type { LocalPermissionPreset } from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import { sanitizeRunnerBinding } from '../../../core-contracts/runner/binding.ts';
import { isLocalRootId } from '../../../core-contracts/runner/forms.ts';
import type { LocalDataPolicy } from '../../../core-contracts/runner/settings.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../../shared/deadline.ts';
import { createListeners } from '../../../shared/listeners.ts';
import type { Log } from '../../../shared/log.ts';
import { own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import type { BindFolderOptions, LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { type FolderIdentity, identityOf, isEmptyPlace } from '../../shared/files/folderIdentity.ts';
import { noteFound } from '../../shared/platform/lostAnswers.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { call, failureDetails } from '../connection/operation.ts';
import type { LocalRunnerRpcClient } from '../connection/rpcClient.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';
import type { ControlRequest } from '../relay/controlRequest.ts';
import { type LocalRunnerBindingRecord, NOT_REGISTERED, PENDING } from './bindingRecord.ts';
import { createFolderChange, foldersAtRunner } from './folderChange.ts';
import type { FolderRecords } from './folderRecords.ts';
import {
  checkedRecord,
  coreBindingFacts,
  type FolderRegistration,
  type FolderTimings,
  registrationFailure,
} from './folderRegistration.ts';
import { protectedBindingReason } from './protectedFolders.ts';
import type { IssueRuntimeSpec } from './runtimeSpec.ts';

export type PickFolder = (options: { title: string; startAt: string }) => Promise<string | null>;

export interface FolderBindingOptions {
  link: Pick<RunnerLink, 'current' | 'onConnected'>;
  records: FolderRecords;
  registration: FolderRegistration;
  issueRuntimeSpec: IssueRuntimeSpec;
  control: ControlRequest;
  pickFolder: PickFolder;
  defaults(): { defaultPreset: LocalPermissionPreset; defaultDataPolicy: LocalDataPolicy };
  ownerKey(): string | null;
  timings: FolderTimings;
  userData: string;
  home?: string;
  clock?: Clock;
  log: Pick<Log, 'info' | 'warn'>;
}

/** A folder whose files were moved along: Core takes the report with the new place. */
export interface FolderMigration {
  migrationId: string;
  report: { copiedFiles: number; identicalFiles: number; conflictsKept: number; autoFolderRemoved: true };
}

const LOOK_EVERY_MS = 60_000;

export type FolderBinding = ReturnType<typeof createFolderBinding>;

export function createFolderBinding(options: FolderBindingOptions) {
  const { link, records, registration, issueRuntimeSpec, control, pickFolder, ownerKey, timings, log } = options;
  const { userData, home = homedir(), clock = systemClock } = options;
  const creating = new Set<Promise<unknown>>();
  let nextLook: Deadline | null = null;
  const newestOfName = new Map<string, Promise<unknown>>();
  const changeAtRunner = createFolderChange({ link, timeoutMs: timings.healthTimeoutMs });
  const revoked = createListeners<[rootId: string]>(error => log.warn('What follows an unbound folder failed.', error));

  function refuseProtected(path: string) {
    const reason = protectedBindingReason(path, home, userData);
    if (reason) throw hostError(reason);
  }

  /** Before a file goes there. The person may have signed out while the box was open. */
  function checkMove(rootId: string, path: string) {
    refuseProtected(path);
    if (!records.ownRecord(rootId)) throw hostError('binding_not_found');
  }

  async function picked(title: string, startAt = home): Promise<string> {
    const path = await pickFolder({ title, startAt });
    if (path === null) throw hostError('cancelled');
    refuseProtected(path);
    return path;
  }

  /** Registration and runtime spec. Their failures stand in the record; the folder is bound all the same. */
  async function introduce(rpc: LocalRunnerRpcClient, rootId: string, attachProjectId: string | null) {
    const folder = records.hostRecord(rootId);
    if (!folder) throw hostError('binding_not_found');
    if (!records.isOwn(folder)) {
      // Who signed in meanwhile must not get it among their projects.
      records.change(rootId, { coreRegistration: { state: 'failed', code: 'not_signed_in', currentGeneration: null } });
      throw hostError('not_signed_in');
    }
    let outcome = await registration.registerViaRunner(rpc, rootId, attachProjectId, folder.label);
    if (!outcome) {
      const manifest = await registration.bindingManifest(rpc, rootId);
      const toolchainProfileId = await registration.toolchainProfileId(rpc);
      records.change(rootId, { toolchainProfileId, ...(manifest && { manifest: manifest.summary }) });
      outcome = await registration.registerWithCore(
        folder,
        manifest?.core ?? null,
        toolchainProfileId,
        attachProjectId,
      );
    }
    const { binding, attached, manifest, state, code, currentGeneration } = outcome;
    if (binding) {
      const attachment =
        attached === undefined ? await registration.attachBinding(rpc, binding) : { attached, code: null };
      records.change(rootId, { ...coreBindingFacts(binding, attachment), ...(manifest && { manifest }) });
    } else if (state !== 'failed' || !(await takeRegistered(rpc, folder))) {
      records.change(rootId, { coreRegistration: { state, code, currentGeneration } });
    }
    return withRuntimeSpec(rpc, rootId);
  }

  /** Whether Core knows the folder all the same. */
  async function takeRegistered(rpc: LocalRunnerRpcClient, folder: LocalRunnerBindingRecord): Promise<boolean> {
    const { rootId, generation } = folder;
    const binding = records.isOwn(folder) ? await registration.registeredBefore(folder) : null;
    // The person may have chosen it again meanwhile.
    if (!binding || records.ownRecord(rootId)?.generation !== generation) return false;
    const attachment = await registration.attachBinding(rpc, binding);
    noteFound();
    return records.change(rootId, coreBindingFacts(binding, attachment)) !== null;
  }

  async function withRuntimeSpec(rpc: LocalRunnerRpcClient, rootId: string): Promise<LocalRunnerBindingSummary> {
    const folder = records.hostRecord(rootId);
    const changed = folder && records.change(rootId, { runtimeSpec: await issueRuntimeSpec(rpc, folder) });
    records.emitBindings();
    if (!changed) throw hostError('binding_not_found');
    return records.summary(changed);
  }

  /** The person was told that it failed: then the Runner may not keep the folder, which no page would show. */
  async function letGo(rpc: LocalRunnerRpcClient, created: unknown) {
    const row = sanitizeRunnerBinding(own(object(created) ?? {}, 'binding') ?? created);
    // Chosen again meanwhile, it may have become a folder after all.
    await Promise.allSettled(creating);
    if (!row || records.hostRecord(row.rootId)) return;
    try {
      await rpc.request('binding.revoke', { rootId: row.rootId, reason: 'user_revoked' });
      log.info('A folder that was bound too late was let go.');
    } catch (error) {
      log.warn(`A folder that was bound too late stays with the Runner (${codeOfFailure(error, 'revoke_failed')}).`);
    }
  }

  /** A folder of this name that the Runner has bound, and nobody here knows. */
  async function boundSince(since: number, name: string) {
    const folders = await foldersAtRunner({ link, timeoutMs: timings.healthTimeoutMs });
    return folders?.find(folder => {
      const row = sanitizeRunnerBinding(folder);
      const isNew = row !== null && Date.parse(row.createdAt ?? '') >= since && !records.hostRecord(row.rootId);
      return isNew && row.label === name;
    });
  }

  function bindPickedFolder(path: string, projectId: string | null): Promise<LocalRunnerBindingSummary> {
    // A lost answer is found by the folder's name: two of one name would be taken for each other.
    const name = basename(path);
    const before = newestOfName.get(name);
    const create = () => createBinding(path, projectId);
    const bound = before ? before.then(create, create) : create();
    creating.add(bound);
    newestOfName.set(name, bound);
    const end = () => {
      creating.delete(bound);
      if (newestOfName.get(name) === bound) newestOfName.delete(name);
    };
    bound.then(end, end);
    return bound;
  }

  async function createBinding(path: string, projectId: string | null): Promise<LocalRunnerBindingSummary> {
    refuseProtected(path);
    const { rpc } = requireConnection(link);
    const { defaultPreset: preset, defaultDataPolicy: dataPolicy } = options.defaults();
    const owner = ownerKey();
    // Without an account it would belong to every one.
    if (owner === null) throw hostError('not_signed_in');
    // Its drive may go while the Runner looks through it.
    const root = identityOf(path);
    const since = Date.now();
    const created = await rpc
      .request(
        'binding.create',
        { path, preset, dataPolicy },
        { timeoutMs: timings.bindingCreateTimeoutMs, onLate: late => void letGo(rpc, late) },
      )
      .catch(async error => {
        // It may be bound all the same, and no page would show it.
        const found = codeOfFailure(error, '') === 'runner_disconnected' && (await boundSince(since, basename(path)));
        if (!found) throw error;
        noteFound();
        return found;
      });
    const row = sanitizeRunnerBinding(own(object(created) ?? {}, 'binding') ?? created);
    if (!row) throw hostError('runner_binding_invalid');
    const record: LocalRunnerBindingRecord = {
      rootId: row.rootId,
      generation: row.generation,
      label: row.label ?? basename(path),
      displayPath: records.displayPathOf(path),
      root,
      editStrategy: row.editStrategy,
      preset,
      policy: null,
      dataPolicy,
      projectId,
      workspaceBindingId: null,
      storageLocation: null,
      ownerNodeId: null,
      ownerKey: owner,
      attached: false,
      coreRegistration: PENDING,
      runtimeSpec: NOT_REGISTERED,
      manifest: row.manifest,
      protectedPathsRevision: row.protectedPathsRevision,
      toolchainProfileId: null,
      createdAt: row.createdAt ?? new Date().toISOString(),
    };
    records.add(record);
    records.emitBindings();
    return introduce(link.current()?.rpc ?? rpc, row.rootId, projectId);
  }

  /** The Runner raises the generation, and with it every older authority over the folder ends. */
  async function rebindToPath(rootId: string, path: string, migration?: FolderMigration) {
    checkMove(rootId, path);
    const before = records.hostRecord(rootId)?.generation ?? 0;
    const to = { path, root: identityOf(path) };
    const answer = await changeAtRunner(
      'binding.rebind',
      { rootId, path },
      {
        timeoutMs: timings.bindingCreateTimeoutMs,
        isDone: now => now !== null && now.generation > before,
        onLate: late =>
          void takeMoved(rootId, to, late).catch(error =>
            log.warn(`A folder that moved late is not known there (${codeOfFailure(error, 'rebind_failed')}).`),
          ),
      },
    );
    return takeMoved(rootId, to, answer, migration);
  }

  /** What follows once the Runner has the folder in its new place. */
  async function takeMoved(
    rootId: string,
    { path, root }: { path: string; root: FolderIdentity | null },
    answer: unknown,
    migration?: FolderMigration,
  ) {
    const row = sanitizeRunnerBinding(own(object(answer) ?? {}, 'binding') ?? answer);
    if (!row) throw hostError('runner_binding_invalid');
    const { rpc } = requireConnection(link);
    const folder = records.change(rootId, {
      generation: row.generation,
      editStrategy: row.editStrategy,
      attached: false,
      label: row.label ?? basename(path),
      displayPath: records.displayPathOf(path),
      root,
    });
    if (!folder) throw hostError('binding_not_found');
    if (!folder.workspaceBindingId) {
      return { binding: await introduce(rpc, rootId, folder.projectId), sourceRemovable: false };
    }
    const sourceRemovable = await rebindAtCore(rpc, folder, folder.workspaceBindingId, migration);
    return { binding: await withRuntimeSpec(rpc, rootId), sourceRemovable };
  }

  /** Whether Core took the report of a migration. */
  async function rebindAtCore(
    rpc: LocalRunnerRpcClient,
    folder: LocalRunnerBindingRecord,
    bindingId: string,
    migration?: FolderMigration,
  ): Promise<boolean> {
    const { rootId, generation, label: rootLabel, editStrategy } = folder;
    const manifest = await registration.bindingManifest(rpc, rootId);
    const body = buildLocalWorkspaceBindingRebind({
      rootId,
      generation,
      rootLabel,
      editStrategy,
      manifest: manifest?.core,
    });
    let reported = migration !== undefined;
    try {
      if (!records.isOwn(folder)) throw hostError('not_signed_in');
      const moved = migration && { ...body, ...migration };
      const answer = await (moved
        ? control('POST', localWorkspaceBindingPath(bindingId, 'migrate'), moved).catch(error => {
            // An older Core knows the plain way only.
            if (registrationFailure(error).state !== 'unsupported') throw error;
            reported = false;
            return control('PATCH', localWorkspaceBindingPath(bindingId, 'rebind'), body);
          })
        : control('PATCH', localWorkspaceBindingPath(bindingId, 'rebind'), body));
      const { binding } = checkedRecord(answer, folder);
      const attachment = await registration.attachBinding(rpc, binding);
      records.change(rootId, {
        ...coreBindingFacts(binding, attachment),
        ...(manifest && { manifest: manifest.summary }),
      });
      return reported;
    } catch (error) {
      records.change(rootId, { coreRegistration: registrationFailure(error) });
      return false;
    }
  }

  /** Whatever generation Core holds: the device has the last word. */
  async function revokeAtCore({ workspaceBindingId, generation }: LocalRunnerBindingRecord) {
    if (!workspaceBindingId) return { coreRevoked: false, coreCode: null };
    const revoke = (of: number) =>
      control(
        'POST',
        localWorkspaceBindingPath(workspaceBindingId, 'revoke'),
        buildLocalWorkspaceBindingRevoke({ generation: of, reason: 'user_revoked' }),
      );
    try {
      await revoke(generation).catch(error => {
        const held = failureDetails(error)?.['currentGeneration'];
        const isConflict = codeOfFailure(error, '') === 'workspace_binding_generation_conflict';
        if (!isConflict || typeof held !== 'number') throw error;
        return revoke(held);
      });
      return { coreRevoked: true, coreCode: null };
    } catch (error) {
      return { coreRevoked: false, coreCode: codeOfFailure(error, 'core_revoke_failed') };
    }
  }

  const checkedRoot = (rootId: unknown): string => {
    if (!isLocalRootId(rootId)) throw hostError('binding_root_invalid');
    return rootId;
  };

  return {
    refuseProtected,
    checkMove,
    bindPickedFolder,
    rebindToPath,
    /** For when the line is back: folders whose registration has got no answer, and which Core may know. */
    async lookForRegistered(): Promise<void> {
      const rpc = link.current()?.rpc;
      const isLost = (folder: LocalRunnerBindingRecord) =>
        !folder.workspaceBindingId && folder.coreRegistration.state !== 'unsupported' && records.isOwn(folder);
      if (!rpc || creating.size > 0 || timeLeft(clock, nextLook) > 0 || !records.all().some(isLost)) return;
      nextLook = deadlineIn(clock, LOOK_EVERY_MS);
      for (const folder of records.all().filter(isLost)) {
        if (await takeRegistered(rpc, folder)) await withRuntimeSpec(rpc, folder.rootId).catch(() => {});
      }
    },
    /** Its listeners end what still waits for the folder. */
    onRevoked: revoked.add,

    bindFolder: ({ projectId = '', title = '', defaultPath = '' }: BindFolderOptions) =>
      call(async () => {
        requireConnection(link);
        const owner = ownerKey();
        const path = await picked(title || 'Bind a folder to VeskBrell', isAbsolute(defaultPath) ? defaultPath : home);
        if (ownerKey() !== owner) throw hostError('cancelled');
        return { binding: await bindPickedFolder(path, projectId || null) };
      }, 'binding_failed'),

    rebindFolder: (asked: unknown) =>
      call(async () => {
        const rootId = checkedRoot(asked);
        requireConnection(link);
        const folder = records.ownRecord(rootId);
        if (!folder) throw hostError('binding_not_found');
        const path = await picked('Choose the folder again');
        const isWhereItWas = records.absoluteRootOf(folder.displayPath) === resolve(path);
        if (isWhereItWas && isEmptyPlace(path, folder.root)) throw hostError('binding_root_unavailable');
        const { binding } = await rebindToPath(rootId, path);
        return { binding };
      }, 'rebind_failed'),

    revokeBinding: (asked: unknown) =>
      call(async () => {
        const rootId = checkedRoot(asked);
        requireConnection(link);
        const folder = records.hostRecord(rootId);
        if (folder && !records.isOwn(folder)) throw hostError('binding_not_found');
        async function followAtCore() {
          const core = folder ? await revokeAtCore(folder) : { coreRevoked: false, coreCode: null };
          records.remove(rootId);
          revoked.tell(rootId);
          records.emitBindings();
          return { rootId, ...core };
        }
        // The Runner first: there it takes effect at once, whatever Core says.
        await changeAtRunner(
          'binding.revoke',
          { rootId, reason: 'user_revoked' },
          { isDone: now => now === null, onLate: () => void followAtCore() },
        );
        return followAtCore();
      }, 'revoke_failed'),
  };
}
