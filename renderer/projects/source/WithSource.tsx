import { type ReactNode, useMemo } from 'react';
import type { LocalRunnerBindingSummary } from '../../../window-contract/requests/runner.ts';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { useFolders } from '../../runner/folders/useFolders.ts';
import { useWords } from '../../words/useWords.ts';
import { folderOf, folderSource, type ProjectSource } from './source.ts';
import { sourceWords } from './sourceWords.ts';

export interface WithSourceProps {
  /** What the view was opened with. */
  of: unknown;
  children(source: ProjectSource, folder: LocalRunnerBindingSummary): ReactNode;
}

/** Draws a view of a project once it is known where its files are. */
export function WithSource({ of, children }: WithSourceProps) {
  const t = useWords(sourceWords);
  const folders = useFolders();
  return (
    <Answered of={folders}>
      {list => {
        const folder = folderOf(list, of);
        return folder ? <Found key={folder.rootId} folder={folder} draw={children} /> : <Nothing>{t.noFolder}</Nothing>;
      }}
    </Answered>
  );
}

function Found({ folder, draw }: { folder: LocalRunnerBindingSummary; draw: WithSourceProps['children'] }) {
  const { rootId, displayPath } = folder;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rest of a folder's record changes nothing about its files.
  const source = useMemo(() => folderSource(folder), [rootId, displayPath]);
  return draw(source, folder);
}
