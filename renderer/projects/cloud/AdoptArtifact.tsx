import { useEffect } from 'react';
import { parseAssistantArtifactProjectPlacement } from '../../../core-adapter/artifacts/assistantArtifactProjectPlacement.ts';
import {
  parseProjectWorkspaceArtifactAdoptionResponse,
  projectWorkspaceArtifactAdoptionRequest,
} from '../../../core-adapter/projects/projectWorkspaceArtifactAdoption.ts';
import type { PresentedAssistantArtifact } from '../../../core-adapter/run-stream/presentMessage.ts';
import { projectRoutes } from '../../../core-contracts/projects/routes.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { Button } from '../../design/Button.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { openView } from '../../page/openView.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { commandBus, postToProject, told } from '../core/coreClients.ts';
import { cloudProjectOf, onProjectChanges, projectChanged } from '../core/projectList.ts';
import { cloudWords } from './cloudWords.ts';

/** Takes what an answer brought into the project of the chat. The same request moves it on until it is there. */
export function AdoptArtifact({ chat, artifact }: { chat: string; artifact: PresentedAssistantArtifact }) {
  const t = useWords(cloudWords);
  const { artifactId, artifactVersionId } = artifact;
  const project = useAnswer(() => cloudProjectOf(chat), chat);
  const projectId = project.answer?.id;
  const placed = useAnswer(async () => {
    if (!projectId) return false;
    const answer = await api.assistantArtifact.projectPlacement({ artifactId, artifactVersionId });
    // A Core that does not say takes it in once more, which changes nothing.
    const told = answer.success && isRecord(answer.payload) ? own(answer.payload, 'placement') : null; // assumed
    return parseAssistantArtifactProjectPlacement(told)?.inProject ?? false;
  }, projectId);
  const { again } = placed;
  // The person confirms it elsewhere.
  useEffect(() => (projectId ? onProjectChanges(again) : undefined), [projectId, again]);
  const adopting = useAction((projectId: string) =>
    told(async () => {
      const request = projectWorkspaceArtifactAdoptionRequest({ artifactId, artifactVersionId });
      const answer = await postToProject(projectRoutes.adoptArtifact.path({ projectId }), request);
      const adoption = parseProjectWorkspaceArtifactAdoptionResponse(answer);
      const { status, confirmation } = adoption;
      if (status === 'awaiting_confirmation' && confirmation) {
        // The person confirms what the command holds, so it has to be this one.
        const { plan } = await commandBus.hydrate(confirmation.commandId);
        const isIts =
          plan?.planId === confirmation.planId && plan.confirmationChallenge === confirmation.confirmationChallenge;
        if (!isIts) throw new Error('The plan is not the one of this artifact.');
        openView('project-plan', { commandId: confirmation.commandId, projectId });
      }
      projectChanged();
      return adoption;
    }),
  );
  if (!projectId) return null;
  if (placed.answer || adopting.answer?.status === 'adopted') return <small>{t.adopted}</small>;
  return (
    <>
      <Button size="small" busy={adopting.isBusy} onClick={() => void adopting.run(projectId)}>
        {t.adopt}
      </Button>
      <Refused refusal={adopting.refusal}>{t.notDecided}</Refused>
    </>
  );
}
