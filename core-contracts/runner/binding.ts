/** What the Runner reports of the folders that are bound to it. It keeps their places on the disk to itself. */
import { firstValue } from '../../shared/reading/loose.ts';
import { type JsonRecord, orNull, own, type Read, record, self } from '../../shared/reading/read.ts';
import { cut, digest, object, oneOf, text } from '../../shared/reading/values.ts';
import { onOneLine } from '../../shared/shownText.ts';
import { counted, rootId, runnerTime, workspaceBindingId, workspaceProjectId } from './forms.ts';
import { LOCAL_RUNNER_SHADOW_LIMITS } from './limits.ts';

/** The folder's files as numbers and one digest. */
const manifest = record({ fileCount: counted(), totalBytes: counted(), digest });
export type RunnerManifest = Read<typeof manifest>;
export const sanitizeManifest = orNull(manifest);

export const LOCAL_EDIT_STRATEGIES = ['direct', 'worktree'] as const;
const BINDING_STATES = ['attached', 'unattached', 'revoked'] as const;
export const STORAGE_LOCATIONS = ['device', 'cloud'] as const;
const storage = oneOf(STORAGE_LOCATIONS);

/** The name of a folder, never its path. */
function folderLabel(given: string): string | null {
  const label = cut(onOneLine(given).trim(), LOCAL_RUNNER_SHADOW_LIMITS.label).trimEnd();
  return label === '' || /[/\\]/.test(label) || label === '.' || label === '..' ? null : label;
}

/** Core's own record of the binding, which the Runner keeps beside its own. */
const coreFacts = (row: JsonRecord): JsonRecord => object(own(row, 'workspaceBinding')) ?? {};

const binding = record({
  rootId,
  /** Grows by one whenever the folder is bound anew. */
  generation: counted(1),
  label: self(row => folderLabel(firstValue(row, ['rootLabel', 'label', 'displayName'], text()) ?? '')),
  editStrategy: orNull(oneOf(LOCAL_EDIT_STRATEGIES)),
  manifest: sanitizeManifest,
  createdAt: orNull(runnerTime),
  protectedPathsRevision: orNull(counted(1)),
  /** Only for an attached folder does the Runner take Core's commands. */
  state: orNull(oneOf(BINDING_STATES)),
  workspaceBindingId: self(row => workspaceBindingId(own(coreFacts(row), 'bindingId')) ?? null),
  projectId: self(row => workspaceProjectId(own(coreFacts(row), 'projectId')) ?? null),
  storageLocation: self(
    row => storage(own(coreFacts(row), 'storageLocation')) ?? storage(own(row, 'storageLocation')) ?? null,
  ),
});
export type RunnerBinding = Read<typeof binding>;
export const sanitizeRunnerBinding = orNull(binding);
