import { lazy } from 'react';
import { FolderIcon, ListIcon } from '../design/icons.tsx';
import { ToolsPlace } from '../page/InTools.tsx';
import type { Offers } from '../page/slots.ts';
import { isRefusal } from '../state/bridge.ts';
// Whoever works on this computer may ask at any time.
import './approvals/approvals.ts';
import { RememberRules } from './approvals/RememberRules.tsx';
import { ChangedFiles } from './changes/ChangedFiles.tsx';
import { changeWords } from './changes/changeWords.ts';
import { chatIn } from './folders/chatIn.ts';
import { besideRef, chooseFolder, folders, isOfProject } from './folders/chooseFolder.ts';
import { folderName } from './folders/folderName.ts';
import { folderWords } from './folders/folderWords.ts';

export const offers: Offers = {
  views: [
    {
      kind: 'changes',
      icon: ListIcon,
      wish: 640,
      title: () => changeWords.changes,
      Body: lazy(async () => ({ default: (await import('./changes/ChangesView.tsx')).ChangesView })),
      Tools: ToolsPlace,
      add: {
        at: 2,
        words: changeWords.add,
        of: 'project',
        End: lazy(async () => ({ default: (await import('./changes/ChangedCount.tsx')).ChangedCount })),
        ref: besideRef,
      },
    },
  ],
  starts: [
    {
      id: 'folder',
      icon: FolderIcon,
      words: folderWords.aFolder,
      about() {
        const names = (folders.get().list ?? []).filter(isOfProject).map(folderName);
        return names.length > 0 ? names.join(', ') : folderWords.youSee;
      },
      async run() {
        const projectId = await chooseFolder();
        if (projectId !== null && !isRefusal(projectId)) await chatIn(projectId);
      },
      needsCore: true,
      watch: folders.subscribe,
    },
  ],
  answerParts: [
    { id: 'changed-files', isIn: () => true, Part: ChangedFiles },
    { id: 'remember-rules', isIn: () => true, Part: RememberRules },
  ],
  settings: [
    {
      id: 'folders',
      group: 'computer',
      icon: FolderIcon,
      words: folderWords.folders,
      Page: lazy(async () => ({ default: (await import('./folders/FoldersPage.tsx')).FoldersPage })),
    },
  ],
};
