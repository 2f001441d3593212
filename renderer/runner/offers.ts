import { lazy } from 'react';
import { FolderIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
// Whoever works on this computer may ask at any time.
import './approvals/approvals.tsx';
import { folderWords } from './folders/folderWords.ts';

export const offers: Offers = {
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
