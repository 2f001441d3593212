import type { LocalRunnerBindingSummary } from '../../window-contract/requests/runner/runner.ts';
import { Button } from '../design/Button.tsx';
import { Card } from '../design/Card.tsx';
import { NewChatIcon } from '../design/icons.tsx';
import { Refused } from '../page/Answered.tsx';
import { PlacePage } from '../page/PlacePage.tsx';
import { FolderPermissions } from '../runner/folders/FolderPermissions.tsx';
import { FolderTrouble, isReady, useChatIn } from '../runner/folders/FolderState.tsx';
import { folderWords } from '../runner/folders/folderWords.ts';
import { route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { ProjectRules } from './cloud/ProjectRules.tsx';
import { FolderKeeping } from './FolderKeeping.tsx';
import { OutputFolders } from './OutputFolders.tsx';
import { ProjectChats } from './parts/ProjectChats.tsx';
import { ProjectViews } from './parts/ProjectViews.tsx';
import { projectsWords } from './parts/projectsWords.ts';
import { RunningTasks } from './programs/RunningTasks.tsx';
import { RunnerTrouble } from './RunnerTrouble.tsx';
import { nameOf, type ProjectRef } from './source/source.ts';
import { TaskGrants } from './TaskGrants.tsx';

/** One project: its chats and what it allows. All else stands in the pane. */
export function ProjectPage({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(projectsWords);
  const folders = useWords(folderWords);
  const { rootId, projectId, displayPath } = folder;
  const starting = useChatIn(projectId);
  const ref: ProjectRef = { projectId, rootId };
  return (
    <PlacePage
      title={nameOf(folder)}
      back={() => route.openPlace('projects')}
      actions={
        isReady(folder) && (
          <Button
            kind="primary"
            size="small"
            icon={NewChatIcon}
            busy={starting.isBusy}
            onClick={() => void starting.run()}
          >
            {t.newChat}
          </Button>
        )
      }
    >
      <div className="ProjectPage-head">
        <p>{displayPath}</p>
        <ProjectViews of={ref} />
      </div>
      <Refused refusal={starting.refusal}>{folders.notStarted}</Refused>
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
    </PlacePage>
  );
}
