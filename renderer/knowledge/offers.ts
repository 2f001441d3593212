import { lazy } from 'react';
import { BookIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { knowledgeWords } from './knowledgeWords.ts';
// What a chat leaves to remember is asked whatever page is open.
import { memories, vaults } from './stores.ts';
import { vaultWords } from './vaultWords.ts';

export const offers: Offers = {
  views: [
    {
      kind: 'notes',
      icon: BookIcon,
      wish: 440,
      title: ref => vaults.get().list?.find(({ sourceId }) => sourceId === ref)?.label ?? vaultWords.notes,
      Body: lazy(async () => ({ default: (await import('./VaultView.tsx')).VaultView })),
      watch: vaults.subscribe,
    },
  ],
  places: [
    {
      id: 'knowledge',
      icon: BookIcon,
      words: knowledgeWords.knowledge,
      Page: lazy(() => import('./KnowledgePage.tsx')),
      isThere: () => memories.get().refusal?.status !== 404,
      watch: memories.subscribe,
    },
  ],
};
