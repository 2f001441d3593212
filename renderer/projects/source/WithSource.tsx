import { type ReactNode, useMemo } from 'react';
import type { ProjectSummary } from '../../../window-contract/requests/projects.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { Skeleton } from '../../design/Skeleton.tsx';
import { Answered } from '../../page/Answered.tsx';
import { changeView } from '../../page/openView.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { FolderChoice } from '../../runner/folders/FolderChoice.tsx';
import { useFolders } from '../../runner/folders/useFolders.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import { useProjects } from '../core/projectList.ts';
import { Elsewhere } from '../elsewhere/Elsewhere.tsx';
import { coreSource } from './coreSource.ts';
import { farSource } from './farSource.ts';
import { folderOf, folderSource, type ProjectSource, projectIdOf } from './source.ts';

export interface WithSourceProps {
  /** What the view was opened with. */
  of: unknown;
  children(source: ProjectSource): ReactNode;
  /** The view can also read what another computer has. */
  readsFar?: boolean;
}

/** Draws a view of a project once it is known where its files are: in a folder of this computer, else at Core. */
export function WithSource({ of, children, readsFar = false }: WithSourceProps) {
  const folders = useFolders();
  return (
    <Answered of={folders}>
      {list => {
        const folder = folderOf(list, of);
        if (folder) return <InFolder key={folder.rootId} folder={folder} draw={children} />;
        const projectId = projectIdOf(of);
        return projectId === null ? (
          <ChooseFor of={of} />
        ) : (
          <AtCore of={of} projectId={projectId} draw={children} readsFar={readsFar} />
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

/** It shows the folder that the person chooses now. */
export const ChooseFor = ({ of }: { of: unknown }) => (
  <FolderChoice onChosen={projectId => changeView(of, { projectId })} />
);

interface AtCoreProps {
  of: unknown;
  projectId: string;
  draw: Draw;
  readsFar: boolean;
}

function AtCore({ of, projectId, draw, readsFar }: AtCoreProps) {
  return (
    <Answered of={useProjects()}>
      {projects => {
        const project = projects.find(({ id }) => id === projectId);
        if (!project) return <ChooseFor of={of} />;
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
