/** What is on its way into a project. Core moves it on when the same request comes again, and only then. */
import {
  PROJECT_WORKSPACE_ARTIFACT_ADOPTION_TERMINAL as OVER,
  type ProjectWorkspaceArtifactAdoptionV1,
  parseProjectWorkspaceArtifactAdoptionResponse,
  projectWorkspaceArtifactAdoptionRequest,
} from '../../../core-adapter/projects/projectWorkspaceArtifactAdoption.ts';
import { projectRoutes } from '../../../core-contracts/projects/routes.ts';
import { systemClock } from '../../../shared/clock.ts';
import { createStore } from '../../state/createStore.ts';
import { postToProject, valueOrRefusal } from './coreClients.ts';
import { onProjectChanges, projectChanged } from './projectList.ts';

type Adoption = ProjectWorkspaceArtifactAdoptionV1;

const STAGING_MS = 2_000;

/** By the version of the artifact. */
export const adoptions = createStore<Readonly<Record<string, Adoption>>>({});

const isOver = ({ status }: Adoption) => OVER.some(one => one === status);

export async function adoptArtifact(
  projectId: string,
  { artifactId, artifactVersionId }: Pick<Adoption, 'artifactId' | 'artifactVersionId'>,
): Promise<Adoption> {
  const request = projectWorkspaceArtifactAdoptionRequest({ artifactId, artifactVersionId });
  const answer = await postToProject(projectRoutes.adoptArtifact.path({ projectId }), request);
  const adoption = parseProjectWorkspaceArtifactAdoptionResponse(answer);
  const before = adoptions.get()[artifactVersionId];
  if (before?.status !== adoption.status) {
    adoptions.set(held => ({ ...held, [artifactVersionId]: adoption }));
    if (adoption.status !== 'staging') projectChanged();
  }
  return adoption;
}

let cancelNext = () => {};

/** The person may have confirmed it, here or elsewhere. */
async function moveOn(): Promise<void> {
  const waiting = Object.values(adoptions.get()).filter(one => !isOver(one));
  await Promise.all(waiting.map(one => valueOrRefusal(() => adoptArtifact(one.projectId, one))));
  cancelNext();
  const isStaging = Object.values(adoptions.get()).some(one => one.status === 'staging');
  cancelNext = isStaging ? systemClock.after(STAGING_MS, () => void moveOn()) : () => {};
}
onProjectChanges(() => void moveOn());
