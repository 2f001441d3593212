import type { ProjectFolderMigration } from '../../window-contract/requests/runner/projectFolders.ts';
import { Notice } from '../design/Notice.tsx';
import { sentences } from '../words/sentences.ts';
import { useLanguage, useWords } from '../words/useWords.ts';
import { projectsWords } from './parts/projectsWords.ts';

/** What a person would not expect in the folder that they have just chosen for a project. */
export function Moved({ of }: { of: ProjectFolderMigration | null | undefined }) {
  const t = useWords(projectsWords);
  const language = useLanguage();
  if (!of || (of.conflictCopies === 0 && of.sourceDeleted)) return null;
  const { conflictCopies, sourceDeleted } = of;
  return (
    <Notice>
      {sentences([conflictCopies > 0 && t.keptBoth(conflictCopies), !sourceDeleted && t.firstStays], { language })}
    </Notice>
  );
}
