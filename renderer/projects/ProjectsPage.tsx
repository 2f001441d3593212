import type { ProjectSummary } from '../../window-contract/requests/projects.ts';
import type { LocalRunnerBindingSummary } from '../../window-contract/requests/runner/runner.ts';
import { SavedResults } from '../artifacts/SavedResults.tsx';
import { Button } from '../design/Button.tsx';
import { EmptyState } from '../design/EmptyState.tsx';
import { ChevronRightIcon, FolderIcon, GlobeIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { Answered, codeOf } from '../page/Answered.tsx';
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
import { projectsWords } from './parts/projectsWords.ts';
import { localRuns } from './programs/programs.ts';
import { RunnerTrouble } from './RunnerTrouble.tsx';
import { isRunIn, nameOf } from './source/source.ts';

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
        {list =>
          list.length + cloud.length === 0 ? (
            <EmptyState
              title={t.noneTitle}
              action={
                <>
                  <div className="ProjectsPage-actions">
                    <AddFolder kind="primary" />
                    <ImportFolder />
                  </div>
                  <p>
                    <small>{cloudT.importAbout}</small>
                  </p>
                </>
              }
            >
              {t.about}
            </EmptyState>
          ) : (
            <section className="ProjectsPage">
              <ul>
                {list.map(folder => (
                  <li key={folder.rootId}>
                    <Row folder={folder} />
                  </li>
                ))}
                {cloud.map(project => (
                  <li key={project.id}>
                    <CloudRow project={project} />
                  </li>
                ))}
              </ul>
              <div className="ProjectsPage-actions">
                <AddFolder />
                <ImportFolder />
              </div>
              <small>{cloudT.importAbout}</small>
            </section>
          )
        }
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
      <NewFolders />
      <SavedResults />
    </PlacePage>
  );
}

function Row({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(projectsWords);
  const presets = useWords(presetWords);
  const isWorking = useStore(localRuns, ({ runs }) => runs.some(isRunIn(folder)));
  const { rootId, displayPath, policy, isAway } = folder;
  const isOutdated = useStore(outdatedFolders, ({ rootIds }) => rootIds.includes(rootId));
  const notReady = isAway ? t.away : isTroubled(folder) ? t.notReady : t.registering;
  const trouble = isReady(folder) ? (isOutdated ? t.outdated : null) : notReady;
  return (
    <button type="button" onClick={() => route.openPlace('projects', rootId)}>
      <FolderIcon />
      <span>
        <b>{nameOf(folder)}</b>
        <small data-trouble={(trouble !== null && trouble !== t.registering) || undefined}>
          {trouble ?? displayPath}
        </small>
      </span>
      {isWorking ? (
        <i title={t.working} role="img" aria-label={t.working} />
      ) : (
        <small>{presets[policy.presetId]}</small>
      )}
      <ChevronRightIcon />
    </button>
  );
}

function CloudRow({ project }: { project: ProjectSummary }) {
  const t = useWords(cloudWords);
  const { words, waits } = stateOf(project, t);
  return (
    <button type="button" onClick={() => route.openPlace('projects', project.id)}>
      {project.localFolder ? <FolderIcon /> : <GlobeIcon />}
      <span>
        <b>{project.label}</b>
        <small data-trouble={waits || undefined}>{words}</small>
      </span>
      <ChevronRightIcon />
    </button>
  );
}
