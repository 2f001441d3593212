import { lazy } from 'react';
import { BookIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { knowledgeWords } from './knowledgeWords.ts';
// What a chat leaves to remember is asked whatever page is open.
import { memories } from './stores.ts';

export const offers: Offers = {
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
