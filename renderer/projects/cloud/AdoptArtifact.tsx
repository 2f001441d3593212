import { useEffect } from 'react';
import {
  assistantArtifactProjectPlacementLabel,
  parseAssistantArtifactProjectPlacement,
} from '../../../core-adapter/artifacts/assistantArtifactProjectPlacement.ts';
import type { PresentedAssistantArtifact } from '../../../core-adapter/run-stream/presentMessage.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { Button } from '../../design/Button.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { openHome, openView } from '../../page/openView.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, type Refusal } from '../../state/bridge.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import { adoptArtifact, adoptions } from '../core/adoptions.ts';
import { commandBus, repeated } from '../core/coreClients.ts';
import { PLAN_CHANGED } from '../core/decidePlan.ts';
import { cloudProjectOf, onProjectChanges } from '../core/projectList.ts';
import { cloudWords } from './cloudWords.ts';

/** Takes what an answer brought into the project of the chat. */
export function AdoptArtifact({ chat, artifact }: { chat: string; artifact: PresentedAssistantArtifact }) {
  const t = useWords(cloudWords);
  const { artifactId, artifactVersionId, staysInLibrary } = artifact;
  const project = useAnswer(async () => (staysInLibrary ? null : cloudProjectOf(chat)), chat);
  const projectId = project.answer?.id;
  const placed = useAnswer(async () => {
    if (!projectId) return 'none';
    const answer = await api.assistantArtifact.projectPlacement({ artifactId, artifactVersionId });
    // A Core that does not say takes it in once more, which changes nothing.
    const told = answer.success && isRecord(answer.payload) ? own(answer.payload, 'placement') : null; // assumed
    return assistantArtifactProjectPlacementLabel(parseAssistantArtifactProjectPlacement(told));
  }, projectId);
  const { again } = placed;
  // The person confirms it elsewhere.
  useEffect(() => (projectId ? onProjectChanges(again) : undefined), [projectId, again]);
  const status = useStore(adoptions, held => held[artifactVersionId]?.status);
  const adopting = useAction((projectId: string) => {
    const home = openHome();
    return repeated<true | Refusal>(async () => {
      const { status, confirmation } = await adoptArtifact(projectId, { artifactId, artifactVersionId });
      if (status !== 'awaiting_confirmation' || !confirmation) return true;
      // The person confirms what the command holds, so it has to be this one.
      const { commandId, planId, confirmationChallenge } = confirmation;
      const { plan } = await commandBus.hydrate(commandId);
      const isIts = plan?.planId === planId && plan.confirmationChallenge === confirmationChallenge;
      if (!isIts) return { success: false, code: PLAN_CHANGED } satisfies Refusal;
      openView('project-plan', { commandId, projectId }, home);
      return true;
    });
  });
  if (staysInLibrary) return <small>{t.inLibrary}</small>;
  if (!projectId) return null;
  if (placed.answer === 'in_folder') return <small>{t.inFolder}</small>;
  if (placed.answer === 'cloud_copy_only') return <small>{t.cloudCopyOnly}</small>;
  if (placed.answer === 'in_project' || status === 'adopted') return <small>{t.adopted}</small>;
  // Core never takes up again what was decided, or went wrong.
  if (status === 'declined' || status === 'failed') return <small>{t[status]}</small>;
  return (
    <>
      <Button size="small" busy={adopting.isBusy || status === 'staging'} onClick={() => void adopting.run(projectId)}>
        {t.adopt}
      </Button>
      <Refused refusal={adopting.refusal}>{t.notDecided}</Refused>
    </>
  );
}
