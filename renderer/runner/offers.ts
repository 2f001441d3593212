import { lazy } from 'react';
import { FolderIcon, ListIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { conversations } from '../state/stores.ts';
// Whoever works on this computer may ask at any time.
import './approvals/approvals.tsx';
import { changeWords } from './changes/changeWords.ts';
import { folderWords } from './folders/folderWords.ts';

/** Only a chat of a project can have a folder. */
function ofProject(chat: string | null) {
  const projectId = conversations.get().list?.find(({ id }) => id === chat)?.projectId;
  return projectId ? { projectId } : null;
}

export const offers: Offers = {
  views: [
    {
      kind: 'changes',
      icon: ListIcon,
      wish: 640,
      title: () => changeWords.changes,
      Body: lazy(async () => ({ default: (await import('./changes/ChangesView.tsx')).ChangesView })),
      add: { words: changeWords.add, ref: ofProject },
    },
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
