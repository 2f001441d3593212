import { lazy } from 'react';
import { FolderIcon, TerminalIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { folderRefOf } from '../runner/changes/ChangedFiles.tsx';
import { filesWords } from './files/filesWords.ts';
import { programWords } from './programs/programWords.ts';
import { RunOutput } from './programs/RunOutput.tsx';
import { projectsWords } from './projectsWords.ts';

export const offers: Offers = {
  places: [
    {
      id: 'projects',
      icon: FolderIcon,
      words: projectsWords.projects,
      Page: lazy(() => import('./ProjectsPage.tsx')),
    },
  ],
  views: [
    {
      kind: 'files',
      icon: FolderIcon,
      wish: 560,
      title: () => filesWords.files,
      Body: lazy(async () => ({ default: (await import('./files/FilesView.tsx')).FilesView })),
      add: { words: filesWords.files, ref: folderRefOf },
    },
    {
      kind: 'output',
      icon: TerminalIcon,
      wish: 640,
      title: () => programWords.output,
      Body: lazy(async () => ({ default: (await import('./programs/OutputView.tsx')).OutputView })),
    },
  ],
  answerParts: [{ id: 'run-output', isIn: () => true, Part: RunOutput }],
};
