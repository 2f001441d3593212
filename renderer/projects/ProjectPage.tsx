import type { LocalRunnerBindingSummary } from '../../window-contract/requests/runner/runner.ts';
import { Card } from '../design/Card.tsx';
import { FolderPermissions } from '../runner/folders/FolderPermissions.tsx';
import { FolderTrouble, isReady } from '../runner/folders/FolderState.tsx';
import { folderName } from '../runner/folders/folderName.ts';
import { useWords } from '../words/useWords.ts';
import { ProjectRules } from './cloud/ProjectRules.tsx';
import { FolderKeeping } from './FolderKeeping.tsx';
import { OutputFolders } from './OutputFolders.tsx';
import { ProjectChats } from './parts/ProjectChats.tsx';
import { ProjectFrame } from './parts/ProjectFrame.tsx';
import { ProjectViews } from './parts/ProjectViews.tsx';
import { projectsWords } from './parts/projectsWords.ts';
import { RunningTasks } from './programs/RunningTasks.tsx';
import { RunnerTrouble } from './RunnerTrouble.tsx';
import type { ProjectRef } from './source/source.ts';
import { TaskGrants } from './TaskGrants.tsx';

/** One project: its chats and what it allows. All else stands in the pane. */
export function ProjectPage({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(projectsWords);
  const { rootId, projectId, displayPath } = folder;
  const ref: ProjectRef = { projectId, rootId };
  const head = (
    <>
      <p>{displayPath}</p>
      <ProjectViews of={ref} />
    </>
  );
  return (
    <ProjectFrame title={folderName(folder)} projectId={projectId} isReady={isReady(folder)} head={head}>
      <RunnerTrouble />
      <FolderTrouble folder={folder} />
      <RunningTasks folder={folder} />
      <ProjectChats projectId={projectId} />
      <TaskGrants rootId={rootId} />
      <Card title={t.permissions}>
        <FolderPermissions folder={folder} />
      </Card>
      <OutputFolders rootId={rootId} />
      <FolderKeeping folder={folder} />
      {projectId !== null && <ProjectRules projectId={projectId} />}
    </ProjectFrame>
  );
}
