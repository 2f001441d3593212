import { type ReactNode, useMemo } from 'react';
import type { ProjectSummary } from '../../../window-contract/requests/projects.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { Skeleton } from '../../design/Skeleton.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { useAnswer } from '../../page/useAnswer.ts';
import { useFolders } from '../../runner/folders/useFolders.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { useProjects } from '../core/projectList.ts';
import { Elsewhere } from '../elsewhere/Elsewhere.tsx';
import { coreSource } from './coreSource.ts';
import { farSource } from './farSource.ts';
import { folderOf, folderSource, type ProjectSource, projectIdOf } from './source.ts';
import { sourceWords } from './sourceWords.ts';

export interface WithSourceProps {
  /** What the view was opened with. */
  of: unknown;
  children(source: ProjectSource): ReactNode;
  /** The view can also read what another computer has. */
  readsFar?: boolean;
}

/** Draws a view of a project once it is known where its files are: in a folder of this computer, else at Core. */
export function WithSource({ of, children, readsFar = false }: WithSourceProps) {
  const t = useWords(sourceWords);
  const folders = useFolders();
  return (
    <Answered of={folders}>
      {list => {
        const folder = folderOf(list, of);
        if (folder) return <InFolder key={folder.rootId} folder={folder} draw={children} />;
        const projectId = projectIdOf(of);
        return projectId === null ? (
          <Nothing>{t.noFolder}</Nothing>
        ) : (
          <AtCore projectId={projectId} draw={children} readsFar={readsFar} />
        );
      }}
    </Answered>
  );
}

type Draw = WithSourceProps['children'];

function InFolder({ folder, draw }: { folder: LocalRunnerBindingSummary; draw: Draw }) {
  const { rootId, displayPath } = folder;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rest of a folder's record changes nothing about its files.
  const source = useMemo(() => folderSource(folder), [rootId, displayPath]);
  return draw(source);
}

function AtCore({ projectId, draw, readsFar }: { projectId: string; draw: Draw; readsFar: boolean }) {
  const t = useWords(sourceWords);
  return (
    <Answered of={useProjects()}>
      {projects => {
        const project = projects.find(({ id }) => id === projectId);
        if (!project) return <Nothing>{t.noFolder}</Nothing>;
        if (project.localFolder?.storageLocation === 'device') {
          const { deviceNodeId } = project.localFolder;
          const elsewhere = <Elsewhere nodeId={deviceNodeId} />;
          // They are not copied to Core: the computer that has them is asked for each.
          return readsFar ? <Far project={project} draw={draw} otherwise={elsewhere} /> : elsewhere;
        }
        return <OfProject project={project} draw={draw} />;
      }}
    </Answered>
  );
}

/** While that computer is there, and lets its files be read. */
function Far({ project, draw, otherwise }: { project: ProjectSummary; draw: Draw; otherwise: ReactNode }) {
  const { id, label } = project;
  const { answer, isAsking } = useAnswer(async () => {
    const listing = await api.project.files(id);
    if (isRefusal(listing)) return listing;
    const { bindingId } = listing.deviceBinding ?? {};
    if (bindingId === undefined) return null;
    const source = farSource(api.core, { bindingId, name: label });
    const top = await source.list('');
    return isRefusal(top) ? null : source;
  }, id);
  if (answer) return draw(answer);
  return isAsking ? <Skeleton lines={6} /> : otherwise;
}

function OfProject({ project: { id, label }, draw }: { project: ProjectSummary; draw: Draw }) {
  return draw(useMemo(() => coreSource({ id, label }), [id, label]));
}
