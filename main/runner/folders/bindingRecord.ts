/** What this application keeps of a bound folder. The folder itself, and what may be done in it, are the Runner's. */
import {
  type PermissionPolicyV2,
  sanitizePermissionPolicy,
} from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import { isLocalPermissionPreset } from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import { LOCAL_EDIT_STRATEGIES, STORAGE_LOCATIONS, sanitizeManifest } from '../../../core-contracts/runner/binding.ts';
import { workspaceBindingId, workspaceProjectId } from '../../../core-contracts/runner/forms.ts';
import { DEFAULT_LOCAL_RUNNER_SETTINGS, isLocalDataPolicy } from '../../../core-contracts/runner/settings.ts';
import { own } from '../../../shared/reading/read.ts';
import { count, int, object, oneOf, text } from '../../../shared/reading/values.ts';
import type {
  CoreRegistration,
  FolderRuntimeSpec,
  LocalRunnerBindingSummary,
} from '../../../window-contract/requests/runner/runner.ts';
import { type FolderIdentity, folderIdentity } from '../../shared/files/folderIdentity.ts';
import type { StoredBinding } from './hostStore.ts';

export interface LocalRunnerBindingRecord extends Omit<LocalRunnerBindingSummary, 'policy' | 'autoCreated' | 'isAway'> {
  /** Null where an older version kept it. */
  root: FolderIdentity | null;
  /** As the Runner last reported it. */
  policy: PermissionPolicyV2 | null;
  /** Core's name of the device that it belongs to. */
  ownerNodeId: string | null;
  /** The account that bound it. Older records have none and belong to everybody. */
  ownerKey?: string;
  protectedPathsRevision: number | null;
  toolchainProfileId: string | null;
}

export const NOT_REGISTERED: FolderRuntimeSpec = Object.freeze({
  state: 'not_registered',
  runtimeSpecId: null,
  permissionGrantId: null,
  preset: null,
  code: null,
});
export const PENDING: CoreRegistration = Object.freeze({ state: 'pending', code: null, currentGeneration: null });

const storage = oneOf(STORAGE_LOCATIONS);
const strategy = oneOf(LOCAL_EDIT_STRATEGIES);

/** A stored record, also one of an older build that knew less. */
export function normalizeRecord(item: StoredBinding): LocalRunnerBindingRecord {
  const given = (key: string) => own(item, key);
  const words = (key: string) => text(undefined, 0)(given(key)) ?? null;
  const registration = object(given('coreRegistration')) as Partial<CoreRegistration> | undefined;
  const preset = given('preset');
  const dataPolicy = given('dataPolicy');
  const ownerKey = words('ownerKey');
  return {
    rootId: item.rootId,
    generation: int(1)(given('generation')) ?? 1,
    label: words('label') ?? item.rootId,
    displayPath: words('displayPath') ?? '',
    root: folderIdentity(given('root')) ?? null,
    editStrategy: strategy(given('editStrategy')) ?? null,
    preset: isLocalPermissionPreset(preset) ? preset : DEFAULT_LOCAL_RUNNER_SETTINGS.defaultPreset,
    policy: sanitizePermissionPolicy(given('policy')),
    dataPolicy: isLocalDataPolicy(dataPolicy) ? dataPolicy : DEFAULT_LOCAL_RUNNER_SETTINGS.defaultDataPolicy,
    projectId: workspaceProjectId(given('projectId')) ?? null,
    workspaceBindingId: workspaceBindingId(given('workspaceBindingId')) ?? null,
    storageLocation: storage(given('storageLocation')) ?? null,
    ownerNodeId: words('ownerNodeId'),
    ...(ownerKey && { ownerKey }),
    attached: given('attached') === true,
    coreRegistration: {
      state: registration?.state ?? 'pending',
      code: registration?.code ?? null,
      currentGeneration: registration?.currentGeneration ?? null,
    },
    runtimeSpec: (object(given('runtimeSpec')) as FolderRuntimeSpec | undefined) ?? NOT_REGISTERED,
    manifest: sanitizeManifest(given('manifest')),
    protectedPathsRevision: count(given('protectedPathsRevision')) ?? null,
    toolchainProfileId: words('toolchainProfileId'),
    createdAt: words('createdAt'),
  };
}
