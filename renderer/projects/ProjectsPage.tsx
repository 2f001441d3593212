import type { LocalRunnerBindingSummary } from '../../window-contract/requests/runner.ts';
import { SavedResults } from '../artifacts/SavedResults.tsx';
import { EmptyState } from '../design/EmptyState.tsx';
import { ChevronRightIcon, FolderIcon } from '../design/icons.tsx';
import { Answered } from '../page/Answered.tsx';
import { PlacePage } from '../page/PlacePage.tsx';
import { AddFolder } from '../runner/folders/AddFolder.tsx';
import { isReady } from '../runner/folders/FolderState.tsx';
import { presetWords } from '../runner/folders/folderWords.ts';
import { useFolders } from '../runner/folders/useFolders.ts';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { NewFolders } from './NewFolders.tsx';
import { ProjectPage } from './ProjectPage.tsx';
import './ProjectsPage.css';
import { localRuns } from './programs/programs.ts';
import { projectsWords } from './projectsWords.ts';
import { RunnerTrouble } from './RunnerTrouble.tsx';
import { nameOf, worksIn } from './source/source.ts';

/** The folders in which the assistant works, or one of them with all that belongs to it. */
export default function ProjectsPage({ at }: { at: string | null }) {
  const t = useWords(projectsWords);
  const folders = useFolders();
  const one = at === null ? undefined : folders.answer?.find(({ rootId }) => rootId === at);
  if (one) return <ProjectPage key={one.rootId} folder={one} />;
  return (
    <PlacePage title={t.projects}>
      <RunnerTrouble />
      <Answered of={folders}>
        {list =>
          list.length === 0 ? (
            <EmptyState title={t.noneTitle} action={<AddFolder kind="primary" />}>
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
              </ul>
              <AddFolder />
            </section>
          )
        }
      </Answered>
      <NewFolders />
      <SavedResults />
    </PlacePage>
  );
}

function Row({ folder }: { folder: LocalRunnerBindingSummary }) {
  const t = useWords(projectsWords);
  const presets = useWords(presetWords);
  const isWorking = useStore(localRuns, ({ runs }) => runs.some(worksIn(folder)));
  const { rootId, displayPath, coreRegistration, policy } = folder;
  const trouble = isReady(folder) ? null : coreRegistration.state === 'pending' ? t.registering : t.notReady;
  return (
    <button type="button" onClick={() => route.openPlace('projects', rootId)}>
      <FolderIcon />
      <span>
        <b>{nameOf(folder)}</b>
        <small data-trouble={trouble === t.notReady || undefined}>{trouble ?? displayPath}</small>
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
