import { type ReactNode, useMemo } from 'react';
import type { ProjectSummary } from '../../../window-contract/requests/projects.ts';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner/runner.ts';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { useFolders } from '../../runner/folders/useFolders.ts';
import { useWords } from '../../words/useWords.ts';
import { useProjects } from '../core/projectList.ts';
import { Elsewhere } from '../elsewhere/Elsewhere.tsx';
import { coreSource } from './coreSource.ts';
import { folderOf, folderSource, type ProjectSource, projectIdOf } from './source.ts';
import { sourceWords } from './sourceWords.ts';

export interface WithSourceProps {
  /** What the view was opened with. */
  of: unknown;
  children(source: ProjectSource): ReactNode;
}

/** Draws a view of a project once it is known where its files are: in a folder of this computer, else at Core. */
export function WithSource({ of, children }: WithSourceProps) {
  const t = useWords(sourceWords);
  const folders = useFolders();
  return (
    <Answered of={folders}>
      {list => {
        const folder = folderOf(list, of);
        if (folder) return <InFolder key={folder.rootId} folder={folder} draw={children} />;
        const projectId = projectIdOf(of);
        return projectId === null ? <Nothing>{t.noFolder}</Nothing> : <AtCore projectId={projectId} draw={children} />;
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

function AtCore({ projectId, draw }: { projectId: string; draw: Draw }) {
  const t = useWords(sourceWords);
  return (
    <Answered of={useProjects()}>
      {projects => {
        const project = projects.find(({ id }) => id === projectId);
        if (!project) return <Nothing>{t.noFolder}</Nothing>;
        // Its files never leave the computer that has them.
        if (project.localFolder?.storageLocation === 'device') {
          return <Elsewhere nodeId={project.localFolder.deviceNodeId} />;
        }
        return <OfProject project={project} draw={draw} />;
      }}
    </Answered>
  );
}

function OfProject({ project: { id, label }, draw }: { project: ProjectSummary; draw: Draw }) {
  return draw(useMemo(() => coreSource({ id, label }), [id, label]));
}
