/** What is asked of a project at Core, and the answers that only its own client reads. */
import { asSent, exact, list, nullable, optional, type Read, record } from '../../shared/reading/read.ts';
import { canonical, count, int, object, oneOf, text } from '../../shared/reading/values.ts';
import { canonicalProjectPath } from './projectPath.ts';
import { workspaceCheckpointId, workspaceProjectId } from './projectWorkspace.ts';

const name = canonical(512);

/** The artifact version that a project or a file begins with. */
export const ProjectWorkspaceSourceV1 = exact({
  runId: name,
  conversationId: nullable(name),
  artifactId: name,
  artifactVersionId: name,
});
export type ProjectWorkspaceSourceV1 = Read<typeof ProjectWorkspaceSourceV1>;

// The bodies of these are Core's own: what this application sends is required, the rest passes.
const source = { source: ProjectWorkspaceSourceV1 };
export const ProjectWorkspaceFileRequestV1 = asSent(record({ relativePath: canonicalProjectPath, ...source }));
export type ProjectWorkspaceFileRequestV1 = Read<typeof ProjectWorkspaceFileRequestV1>;
export const ProjectWorkspaceChangeRequestV1 = asSent(record({ relativePath: canonicalProjectPath, ...source }));
export type ProjectWorkspaceChangeRequestV1 = Read<typeof ProjectWorkspaceChangeRequestV1>;
export const ProjectWorkspaceReviewRequestV1 = asSent(record({ decision: oneOf(['approve', 'reject']) }));
export type ProjectWorkspaceReviewRequestV1 = Read<typeof ProjectWorkspaceReviewRequestV1>;
export const ProjectWorkspaceCommitRequestV1 = object;
export type ProjectWorkspaceCommitRequestV1 = Read<typeof ProjectWorkspaceCommitRequestV1>;

export const ProjectWorkspaceRuntimeCreateRequestV1 = exact({ checkpointId: optional(workspaceCheckpointId) });
export type ProjectWorkspaceRuntimeCreateRequestV1 = Read<typeof ProjectWorkspaceRuntimeCreateRequestV1>;
const incarnation = { generation: count, fence: count, revision: count };
export const ProjectWorkspaceRuntimeRestartRequestV1 = exact(incarnation);
export const ProjectWorkspaceRuntimeStopRequestV1 = exact(incarnation);
export type ProjectWorkspaceIncarnation = Read<typeof ProjectWorkspaceRuntimeStopRequestV1>;
export const ProjectWorkspaceProxyGrantRequestV1 = exact({ ...incarnation, ttlSeconds: optional(int(1, 86_400)) });
export const ProjectWorkspaceUserPackageRequestV1 = exact({ checkpointId: workspaceCheckpointId, ...incarnation });

const ofRuntime = { projectId: workspaceProjectId, runtimeBindingId: name };
export const ProjectWorkspaceUserPackageDescriptorV1 = asSent(record({ ...ofRuntime, downloadUrl: text(4_096) }));
export type ProjectWorkspaceUserPackageDescriptorV1 = Read<typeof ProjectWorkspaceUserPackageDescriptorV1>;
export const ProjectWorkspaceProxyGrantV1 = asSent(record({ openUrl: text(4_096), embedUrl: text(4_096) }));
export type ProjectWorkspaceProxyGrantV1 = Read<typeof ProjectWorkspaceProxyGrantV1>;
export const ProjectWorkspaceReviewV1 = asSent(record({ projectId: workspaceProjectId }));

export const ProjectWorkspaceRuntimeLogPageV1 = asSent(
  record({
    ...ofRuntime,
    /** Where the next page begins. */
    nextCursor: count, // assumed
    entries: list(
      record({ seq: int(1), stream: oneOf(['stdout', 'stderr', 'system']), message: text(65_536, 0) }),
      1_000,
    ),
  }),
);
export type ProjectWorkspaceRuntimeLogPageV1 = Read<typeof ProjectWorkspaceRuntimeLogPageV1>;
