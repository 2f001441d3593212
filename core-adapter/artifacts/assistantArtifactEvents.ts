/** Takes in what a run committed. An event that contradicts an earlier one is kept as a conflict beside it. */
import {
  AssistantArtifactFileFactV1,
  AssistantArtifactReferenceV1,
} from '../../core-contracts/artifacts/assistantArtifact.ts';
import { artifactPreviewPath } from '../../core-contracts/artifacts/versionPath.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { own } from '../../shared/reading/read.ts';
import type { AssistantRunEvent } from '../fact-forms/observation.ts';
import { withEntry } from '../fact-forms/stateMaps.ts';
import { differingFields, withFactConflicts } from './assistantArtifactFactConflicts.ts';
import {
  AssistantArtifactStateConflictError,
  checkArtifactConversation,
  checkArtifactVersionIdentity,
  type AssistantArtifactState as State,
} from './assistantArtifactState.ts';

type Version = AssistantArtifactReferenceV1;

function withDisagreement(state: State, version: Version, runId: string, fields: readonly string[]): State {
  if (fields.length === 0) return state;
  const factConflicts = withFactConflicts(state.factConflicts, [{ ...version, runId, kind: 'committed', fields }]);
  return factConflicts && factConflicts !== state.factConflicts ? { ...state, factConflicts } : state;
}

function withFile(state: State, version: Version, { runId, payload }: AssistantRunEvent): State {
  const { artifactId, artifactVersionId } = version;
  const file = { artifactId, ...parse(AssistantArtifactFileFactV1, payload) };
  const files = state.fileFactsByVersionId.get(artifactVersionId) ?? [];
  const held = files.find(one => one.filePath === file.filePath);
  // Naming the file would put its path into the log.
  if (held) return withDisagreement(state, version, runId, differingFields([held], [file], 'files'));
  const at = files.findIndex(one => one.filePath > file.filePath);
  const next = files.toSpliced(at < 0 ? files.length : at, 0, file);
  return { ...state, fileFactsByVersionId: withEntry(state.fileFactsByVersionId, artifactVersionId, next) };
}

function withManifest(state: State, { artifactId, artifactVersionId }: Version): State {
  const { manifestFactsByVersionId: held } = state;
  if (held.has(artifactVersionId)) return state;
  return { ...state, manifestFactsByVersionId: withEntry(held, artifactVersionId, { artifactId }) };
}

function withVersion(state: State, version: Version, { runId, payload }: AssistantRunEvent): State {
  const { filePath: primaryFilePath, contentHash } = parse(AssistantArtifactFileFactV1, {
    filePath: own(payload, 'primaryFilePath'),
    contentHash: own(payload, 'contentHash'),
    // A version has neither of its own.
    mimeType: 'application/octet-stream',
    byteLength: 0,
  });
  const previewUrl = own(payload, 'previewUrl');
  if (previewUrl !== null && previewUrl !== artifactPreviewPath('core', version)) {
    throw new AssistantArtifactStateConflictError('Assistant artifact preview fact has a foreign transport path.');
  }
  const fact = { artifactId: version.artifactId, primaryFilePath, contentHash };
  const { committedVersionFactsByVersionId: all } = state;
  const held = all.get(version.artifactVersionId);
  if (held) return withDisagreement(state, version, runId, differingFields(held, fact, 'version'));
  return { ...state, committedVersionFactsByVersionId: withEntry(all, version.artifactVersionId, fact) };
}

const FOLDS = new Map([
  ['artifact_file_committed', withFile],
  ['artifact_manifest_committed', withManifest],
  ['artifact_version_committed', withVersion],
]);

export function applyAssistantArtifactEvent(state: State, event: AssistantRunEvent): State {
  const fold = FOLDS.get(event.type);
  if (!fold) return state;
  checkArtifactConversation(state, event.conversationId);
  const version = parse(AssistantArtifactReferenceV1, event.payload);
  checkArtifactVersionIdentity(state, version);
  return fold(state, version, event);
}
