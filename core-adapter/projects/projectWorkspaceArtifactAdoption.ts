/**
 * An artifact of a conversation joins the project of that conversation. Repeating the same request moves it on, and nothing
 * else does; in between the person confirms a plan of the Command Bus.
 */
import { commandId, planId } from '../../core-contracts/projects/commandBus.ts';
import { workspaceCheckpointId, workspaceProjectId } from '../../core-contracts/projects/projectWorkspace.ts';
import { exact, isRecord, list, nullable, type Read, strict } from '../../shared/reading/read.ts';
import { digest, int, is, like, oneOf, relativePath } from '../../shared/reading/values.ts';
import { must } from './strictRecords.ts';

const MAX_PATHS = 4_096;
export const PROJECT_WORKSPACE_ARTIFACT_ADOPTION_STATUSES = Object.freeze([
  ...(['awaiting_confirmation', 'staging', 'adopted', 'declined', 'failed'] as const),
] as const);
export const PROJECT_WORKSPACE_ARTIFACT_ADOPTION_TERMINAL = Object.freeze([
  ...(['adopted', 'declined', 'failed'] as const),
] as const);

const path = relativePath(512);
const reference = like(/^[A-Za-z0-9_.:@-]{1,512}$/);
const confirmationShape = {
  commandId,
  planId,
  authorizationVersion: int(1),
  confirmationChallenge: digest,
  risk: is('medium'),
  changes: list(exact({ path }), MAX_PATHS),
};
const shape = {
  projectId: workspaceProjectId,
  artifactId: reference,
  artifactVersionId: reference,
  targetDir: path,
  paths: list(path, MAX_PATHS, 1),
  status: oneOf(PROJECT_WORKSPACE_ARTIFACT_ADOPTION_STATUSES),
  commandId: nullable(commandId),
  confirmation: nullable(exact(confirmationShape)),
  checkpointId: nullable(workspaceCheckpointId),
  checkpointOrdinal: nullable(int(1)),
};
const adoption = exact(shape);
export type ProjectWorkspaceArtifactAdoptionV1 = Read<typeof adoption>;

export const PROJECT_WORKSPACE_ARTIFACT_ADOPTION_KEYS = Object.freeze(Object.keys(shape));
export const PROJECT_WORKSPACE_ARTIFACT_ADOPTION_CONFIRMATION_KEYS = Object.freeze(Object.keys(confirmationShape));
export const PROJECT_WORKSPACE_ARTIFACT_ADOPTION_REQUEST_KEYS = Object.freeze([
  ...(['artifactId', 'artifactVersionId', 'targetDir'] as const),
]);

export const parseProjectWorkspaceArtifactAdoption = strict(
  adoption,
  () => new Error('Project workspace artifact adoption is invalid.'),
);

export function parseProjectWorkspaceArtifactAdoptionResponse(value: unknown): ProjectWorkspaceArtifactAdoptionV1 {
  const isAnswer = isRecord(value) && value['ok'] === true && Object.keys(value).sort().join() === 'adoption,ok';
  must(isAnswer, 'Project workspace artifact adoption response is invalid.');
  return parseProjectWorkspaceArtifactAdoption(value['adoption']);
}

export function projectWorkspaceArtifactAdoptionRequest(input: {
  artifactId: string;
  artifactVersionId: string;
  targetDir?: string;
}) {
  const { targetDir } = input;
  const artifactId = reference(input.artifactId);
  const artifactVersionId = reference(input.artifactVersionId);
  must(artifactId && artifactVersionId, 'Artifact reference is invalid.');
  must(targetDir === undefined || path(targetDir), 'Adoption target directory is invalid.');
  return { artifactId, artifactVersionId, ...(targetDir !== undefined && { targetDir }) };
}
