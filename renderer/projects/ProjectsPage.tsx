import type { ProjectSummary } from '../../window-contract/requests/projects.ts';
import type { LocalRunnerBindingSummary } from '../../window-contract/requests/runner/runner.ts';
import { SavedResults } from '../artifacts/SavedResults.tsx';
import { Button } from '../design/Button.tsx';
import { FolderIcon, GlobeIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Answered, codeOf, Nothing } from '../page/Answered.tsx';
import { hasRunner } from '../page/hasRunner.ts';
import { PlacePage } from '../page/PlacePage.tsx';
import { AddFolder } from '../runner/folders/AddFolder.tsx';
import { isReady, isTroubled } from '../runner/folders/FolderState.tsx';
import { presetWords } from '../runner/folders/folderWords.ts';
import { outdatedFolders } from '../runner/folders/outdated.ts';
import { useFolders } from '../runner/folders/useFolders.ts';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { commonWords } from '../words/common.ts';
import { useWords } from '../words/useWords.ts';
import { CloudProjectPage } from './cloud/CloudProjectPage.tsx';
import { cloudWords } from './cloud/cloudWords.ts';
import { ImportFolder } from './cloud/ImportFolder.tsx';
import { stateOf } from './cloud/projectState.ts';
import { useProjects } from './core/projectList.ts';
import { NewFolders } from './NewFolders.tsx';
import { ProjectPage } from './ProjectPage.tsx';
import './ProjectsPage.css';
import { folderName } from '../runner/folders/folderName.ts';
import { projectsWords } from './parts/projectsWords.ts';
import { localRuns } from './programs/programs.ts';
import { RunnerTrouble } from './RunnerTrouble.tsx';
import { isRunIn } from './source/source.ts';

/** The folders in which the assistant works, or one of them with all that belongs to it. */
export default function ProjectsPage({ at }: { at: string | null }) {
  const t = useWords(projectsWords);
  const cloudT = useWords(cloudWords);
  const common = useWords(commonWords);
  const folders = useFolders();
  const projects = useProjects();
  const one =
    at === null ? undefined : folders.answer?.find(({ rootId, projectId }) => [rootId, projectId].includes(at));
  if (one) return <ProjectPage key={one.rootId} folder={one} />;
  const cloudOne = at === null ? undefined : projects.answer?.find(({ id }) => id === at);
  if (cloudOne) return <CloudProjectPage key={cloudOne.id} project={cloudOne} />;
  // A project that works in a folder of this computer has its row there.
  const inFolders = new Set(folders.answer?.map(({ projectId }) => projectId));
  const cloud = projects.answer?.filter(({ id }) => !inFolders.has(id)) ?? [];
  // A service without projects is no trouble.
  const isRefused = projects.refusal !== null && projects.refusal.status !== 404;
  return (
    <PlacePage title={t.projects}>
      <RunnerTrouble />
      <Answered of={folders}>
        {list => (
          <section className="ProjectsPage">
            {list.length + cloud.length === 0 ? (
              <Nothing action={<AddFolder />}>{hasRunner ? t.about : t.none}</Nothing>
            ) : (
              <Rows>
                {list.map(folder => (
                  <FolderRow key={folder.rootId} folder={folder} />
                ))}
                {cloud.map(project => (
                  <CloudRow key={project.id} project={project} />
                ))}
              </Rows>
            )}
            <div className="ProjectsPage-actions">
              {list.length + cloud.length > 0 && <AddFolder />}
              <ImportFolder />
            </div>
            <small>{cloudT.importAbout}</small>
          </section>
        )}
      </Answered>
      {isRefused && (
        <Notice
          kind="warning"
          code={codeOf(projects.refusal!)}
          action={
            <Button size="small" busy={projects.isAsking} onClick={projects.again}>
              {common.retry}
            </Button>
          }
        >
          {t.notListed}
        </Notice>
      )}
      {hasRunner && <NewFolders />}
      <SavedResults />
    </PlacePage>
  );
}

function FolderRow({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(projectsWords);
  const presets = useWords(presetWords);
  const isWorking = useStore(localRuns, ({ runs }) => runs.some(isRunIn(folder)));
  const { rootId, displayPath, policy, isAway } = folder;
  const isOutdated = useStore(outdatedFolders, ({ rootIds }) => rootIds.includes(rootId));
  const notReady = isAway ? t.away : isTroubled(folder) ? t.notReady : t.registering;
  const trouble = isReady(folder) ? (isOutdated ? t.outdated : null) : notReady;
  return (
    <Row
      icon={FolderIcon}
      title={folderName(folder)}
      about={trouble ?? displayPath}
      isTrouble={trouble !== null && trouble !== t.registering}
      end={
        isWorking ? (
          <i className="ProjectsPage-ring" title={t.working} role="img" aria-label={t.working} />
        ) : (
          presets[policy.presetId]
        )
      }
      leads
      onPress={() => route.openPlace('projects', rootId)}
    />
  );
}

function CloudRow({ project }: { project: ProjectSummary }) {
  const t = useWords(cloudWords);
  const { words, waits } = stateOf(project, t);
  return (
    <Row
      icon={project.localFolder ? FolderIcon : GlobeIcon}
      title={project.label}
      about={words}
      isTrouble={waits}
      leads
      onPress={() => route.openPlace('projects', project.id)}
    />
  );
}
