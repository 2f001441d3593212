import { lazy } from 'react';
import { FolderIcon } from '../design/icons.tsx';
import { hasRunner } from '../page/hasRunner.ts';
import { say } from '../page/say.ts';
import type { Offers } from '../page/slots.ts';
import { isRefusal } from '../state/bridge.ts';
import type { Text } from '../words/useWords.ts';
// Whoever works on this computer may ask at any time.
import './approvals/approvals.ts';
import { RememberRules } from './approvals/RememberRules.tsx';
import { chatIn } from './folders/chatIn.ts';
import { chooseFolder, folders, isDeclined, isOfProject, projectOfChat } from './folders/chooseFolder.ts';
import { folderName } from './folders/folderName.ts';
import { folderProblems, folderWords } from './folders/folderWords.ts';

export const offers: Offers = {
  starts: [
    {
      id: 'folder',
      icon: FolderIcon,
      words: folderWords.aFolder,
      about(chat) {
        const known = (folders.get().list ?? []).filter(isOfProject);
        const own = known.find(({ projectId }) => projectId === projectOfChat(chat));
        if (own) return { zh: folderWords.worksIn.zh(folderName(own)), en: folderWords.worksIn.en(folderName(own)) };
        return known.length > 0 ? known.map(folderName).join(', ') : folderWords.youSee;
      },
      async run(chat) {
        const projectId = await chooseFolder();
        if (projectId === null || projectId === projectOfChat(chat)) return;
        const refusal = [isRefusal(projectId) ? projectId : await chatIn(projectId)].find(isRefusal);
        if (!refusal || isDeclined(refusal)) return;
        const problems: Partial<Record<string, Text>> = folderProblems;
        say(chat, 'folder', problems[refusal.code ?? ''] ?? folderWords.refused);
      },
      isThere: () => hasRunner,
      needsCore: true,
      watch: folders.subscribe,
    },
  ],
  answerParts: [{ id: 'remember-rules', isIn: () => true, Part: RememberRules }],
  settings: [
    {
      id: 'folders',
      group: 'computer',
      icon: FolderIcon,
      words: folderWords.folders,
      isThere: () => hasRunner,
      Page: lazy(async () => ({ default: (await import('./folders/FoldersPage.tsx')).FoldersPage })),
    },
  ],
};
