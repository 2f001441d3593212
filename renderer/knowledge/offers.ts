import { lazy } from 'react';
import { isRecord } from '../../shared/reading/read.ts';
import { BookIcon, FileIcon, SparkIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { agentWords } from './agentWords.ts';
import { knowledgeWords } from './knowledgeWords.ts';
// What a chat leaves to remember is asked whatever page is open.
import { sourceWords } from './sourceWords.ts';
import { agents, memories, vaults } from './stores.ts';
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
    {
      kind: 'source',
      icon: FileIcon,
      wish: 560,
      title: ref => (isRecord(ref) && typeof ref['title'] === 'string' ? ref['title'] : sourceWords.sources),
      Body: lazy(async () => ({ default: (await import('./SourceView.tsx')).SourceView })),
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
    {
      id: 'agents',
      icon: SparkIcon,
      words: agentWords.agents,
      Page: lazy(() => import('./AgentPage.tsx')),
      rows: () => agents.get().list.map(({ id, name, unread }) => ({ at: id, words: name, badge: unread })),
      watch: agents.subscribe,
    },
  ],
};
