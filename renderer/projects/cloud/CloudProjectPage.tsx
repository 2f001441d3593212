import type { ProjectSummary } from '../../../window-contract/requests/projects.ts';
import { Button } from '../../design/Button.tsx';
import { Card, CardRow } from '../../design/Card.tsx';
import { openView } from '../../page/openView.ts';
import { useWords } from '../../words/useWords.ts';
import { OnNode } from '../elsewhere/Elsewhere.tsx';
import { elsewhereWords } from '../elsewhere/elsewhereWords.ts';
import { ProjectChats } from '../parts/ProjectChats.tsx';
import { ProjectFrame } from '../parts/ProjectFrame.tsx';
import { ProjectViews } from '../parts/ProjectViews.tsx';
import { cloudWords } from './cloudWords.ts';
import { FolderOfProject } from './FolderOfProject.tsx';
import { ProjectRules } from './ProjectRules.tsx';
import { stateOf } from './projectState.ts';
import { usePlans } from './usePlans.ts';

/** A project that the service keeps. */
export function CloudProjectPage({ project }: { project: ProjectSummary }) {
  const t = useWords(cloudWords);
  const there = useWords(elsewhereWords);
  const { id: projectId, label, lifecycle, localFolder } = project;
  const isOnDevice = localFolder?.storageLocation === 'device';
  const plans = usePlans(isOnDevice ? null : projectId);
  const head = (
    <>
      {!localFolder?.onThisDevice && <p>{isOnDevice ? there.elsewhere : stateOf(project, t).words}</p>}
      {!isOnDevice && <ProjectViews of={{ projectId, rootId: null }} />}
    </>
  );
  return (
    <ProjectFrame title={label} projectId={projectId} isReady={lifecycle !== 'archived'} head={head}>
      <FolderOfProject project={project} />
      {isOnDevice && !localFolder.onThisDevice && <OnNode nodeId={localFolder.deviceNodeId} />}
      {plans.length > 0 && (
        <Card title={t.planned}>
          {plans.map(({ commandId, title }) => (
            <CardRow key={commandId} label={title ?? t.changes}>
              <Button size="small" onClick={() => openView('project-plan', { commandId, projectId })}>
                {t.view}
              </Button>
            </CardRow>
          ))}
        </Card>
      )}
      <ProjectChats projectId={projectId} />
      <ProjectRules projectId={projectId} />
    </ProjectFrame>
  );
}
