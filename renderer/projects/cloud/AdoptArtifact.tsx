import { useEffect } from 'react';
import {
  assistantArtifactProjectPlacementLabel,
  parseAssistantArtifactProjectPlacement,
} from '../../../core-adapter/artifacts/assistantArtifactProjectPlacement.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { FolderIcon } from '../../design/icons.tsx';
import { MenuItem } from '../../design/Menu.tsx';
import { useKeptAction } from '../../page/keptAction.ts';
import { openHome, openView } from '../../page/openView.ts';
import type { ArtifactPartProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, isUnclear, type Refusal } from '../../state/bridge.ts';
import { createStore, useStore } from '../../state/createStore.ts';
import { commonWords } from '../../words/common.ts';
import { useWords } from '../../words/useWords.ts';
import { adoptArtifact, adoptions } from '../core/adoptions.ts';
import { commandBus, repeated } from '../core/coreClients.ts';
import { PLAN_CHANGED } from '../core/decidePlan.ts';
import { cloudProjectOf, onProjectChanges } from '../core/projectList.ts';
import { cloudWords } from './cloudWords.ts';

/** Into which project a version can be taken: its menu is opened when that is known already. */
const adoptable = createStore<Readonly<Record<string, string | undefined>>>({});

function useAdopting({ artifactId, artifactVersionId }: ArtifactPartProps['artifact']) {
  return useKeptAction(`adopt ${artifactVersionId}`, (projectId: string) => {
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
}

const PLACED = { in_folder: 'inFolder', cloud_copy_only: 'cloudCopyOnly', in_project: 'adopted' } as const;

/** How it stands between what an answer brought and the project of the chat. */
export function AdoptedFact({ chat, artifact }: ArtifactPartProps) {
  const t = useWords(cloudWords);
  const common = useWords(commonWords);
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
  const { isBusy, refusal } = useAdopting(artifact);
  const place = PLACED[placed.answer as keyof typeof PLACED] ?? (status === 'adopted' ? 'adopted' : null);
  // Core never takes up again what was decided, or went wrong.
  const ended = status === 'declined' || status === 'failed' ? status : null;
  const offeredTo = place || ended ? undefined : projectId;
  useEffect(() => adoptable.set(held => ({ ...held, [artifactVersionId]: offeredTo })), [artifactVersionId, offeredTo]);
  if (staysInLibrary) return <small>{t.inLibrary}</small>;
  if (!projectId) return null;
  if (place || ended) return <small>{t[place ?? ended!]}</small>;
  if (isBusy || status === 'staging') return <small>{t.adopting}</small>;
  return refusal && <small data-trouble>{isUnclear(refusal) ? common.unclear : t.notDecided}</small>;
}

/** Takes it into that project. */
export function AdoptRow({ artifact }: ArtifactPartProps) {
  const t = useWords(cloudWords);
  const projectId = useStore(adoptable, held => held[artifact.artifactVersionId]);
  const isStaging = useStore(adoptions, held => held[artifact.artifactVersionId]?.status === 'staging');
  const { isBusy, run } = useAdopting(artifact);
  if (!projectId) return null;
  return (
    <MenuItem icon={FolderIcon} disabled={isBusy || isStaging} onClick={() => void run(projectId)}>
      {t.adopt}
    </MenuItem>
  );
}
