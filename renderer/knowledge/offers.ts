import { lazy } from 'react';
import { isRecord } from '../../shared/reading/read.ts';
import { outbox } from '../chat/state/stores.ts';
import { BookIcon, ClockIcon, FileIcon, GlobeIcon, ListIcon, SparkIcon, TasksIcon } from '../design/icons.tsx';
import { nextIntents } from '../page/nextIntent.ts';
import { nextTasks } from '../page/nextTask.ts';
import { openView } from '../page/openView.ts';
import type { Offers } from '../page/slots.ts';
import { agentWords } from './agentWords.ts';
import { knowledgeWords } from './knowledgeWords.ts';
import { viewWords } from './parts/viewWords.ts';
// What a chat leaves to remember is asked whatever page is open.
import { sourceWords } from './sourceWords.ts';
import { agents, memories, vaults } from './stores.ts';
import { vaultWords } from './vaultWords.ts';

const titleIn = (ref: unknown) => (isRecord(ref) && typeof ref['title'] === 'string' ? ref['title'] : undefined);
const agentOf = (chat: string) => agents.get().list.find(one => one.conversationId === chat);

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
      title: ref => titleIn(ref) ?? sourceWords.sources,
      Body: lazy(async () => ({ default: (await import('./SourceView.tsx')).SourceView })),
    },
    {
      kind: 'wiki',
      icon: FileIcon,
      wish: 560,
      title: ref => titleIn(ref) ?? viewWords.pages,
      Body: lazy(async () => ({ default: (await import('./wiki/WikiView.tsx')).WikiView })),
    },
    {
      kind: 'graph',
      icon: BookIcon,
      wish: 560,
      title: () => viewWords.related,
      Body: lazy(async () => ({ default: (await import('./wiki/GraphView.tsx')).GraphView })),
    },
    {
      kind: 'delegation',
      icon: TasksIcon,
      wish: 440,
      title: ref => titleIn(ref) ?? viewWords.delegated,
      Body: lazy(async () => ({ default: (await import('./agents/Delegations.tsx')).DelegationView })),
    },
    {
      kind: 'agentIntake',
      icon: GlobeIcon,
      wish: 440,
      title: () => viewWords.decided,
      Body: lazy(async () => ({ default: (await import('./agents/AgentSources.tsx')).IntakeView })),
    },
    {
      kind: 'routineResults',
      icon: ClockIcon,
      wish: 440,
      title: ref => titleIn(ref) ?? viewWords.results,
      Body: lazy(async () => ({ default: (await import('./agents/AgentRoutines.tsx')).ResultsView })),
    },
    {
      kind: 'rewrite',
      icon: SparkIcon,
      wish: 440,
      title: () => viewWords.rewrite,
      Body: lazy(async () => ({ default: (await import('./agents/RewriteView.tsx')).RewriteView })),
    },
  ],
  attachments: [
    {
      id: 'task',
      icon: TasksIcon,
      words: viewWords.asTask,
      choose: chat => nextTasks.add(outbox.bagFor(chat)),
      Chips: lazy(async () => ({ default: (await import('./agents/TaskChip.tsx')).TaskChip })),
      of: bag => ({ count: 0, isPart: nextTasks.in([bag]) !== null }),
      drop: bag => nextTasks.drop(bag),
      isThere: () => nextTasks.agentId() !== null,
      watch: nextTasks.subscribe,
    },
    {
      id: 'template',
      icon: ListIcon,
      words: viewWords.template,
      Chips: lazy(async () => ({ default: (await import('./agents/TemplateChip.tsx')).TemplateChip })),
      of: bag => ({ count: 0, isPart: nextIntents.in([bag]) !== null }),
      drop(bag, sent) {
        if (sent?.answer['intent'] && nextIntents.in([bag])) {
          const { answer, chat, id } = sent;
          void import('./intentReceipts.ts').then(({ tellReceipt }) => tellReceipt(answer, chat, id));
        }
        nextIntents.drop(bag);
      },
    },
  ],
  chatActions: [
    {
      id: 'rewrite',
      words: viewWords.rewrite,
      run: chat => openView('rewrite', { chat, veskId: agentOf(chat)?.id }),
      isThere: chat => agentOf(chat) !== undefined,
      watch: agents.subscribe,
    },
    {
      id: 'related',
      group: 'uses',
      words: viewWords.related,
      run: chat => openView('graph', { focus: `conversation:${chat}` }),
      isThere: () => memories.get().kept !== null,
      watch: memories.subscribe,
    },
  ],
  places: [
    {
      id: 'knowledge',
      icon: BookIcon,
      words: knowledgeWords.knowledge,
      Page: lazy(() => import('./KnowledgePage.tsx')),
      isThere: () => memories.get().kept !== null || memories.get().refusal?.status !== 404,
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
