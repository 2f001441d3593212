import { lazy } from 'react';
import { record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { TasksIcon } from '../design/icons.tsx';
import { asks, withoutEchoes } from '../page/asks.ts';
import type { Offers } from '../page/slots.ts';
import { companions, sendToCompanion } from './companion.ts';
import { goalWords } from './goalWords.ts';
import { handOver, handovers } from './handOver.ts';
import { phoneWords } from './phoneWords.ts';
import { remoteThread, switchThread } from './remoteThreads.ts';
// What comes from elsewhere comes whatever page is open.
import './stores.ts';
import { routineWords } from './routineWords.ts';
import { subtaskWords } from './subtaskWords.ts';
import { tasksWords } from './tasksWords.ts';

const titleRef = record({ title: text(1_000) });

export const offers: Offers = {
  places: [
    {
      id: 'tasks',
      icon: TasksIcon,
      words: tasksWords.tasks,
      Page: lazy(() => import('./TasksPage.tsx')),
      badge: () => withoutEchoes(asks.get().list).length,
      watch: asks.subscribe,
    },
  ],
  views: [
    {
      kind: 'goal',
      icon: TasksIcon,
      wish: 440,
      title: ref => titleRef(ref)?.title ?? goalWords.goal,
      Body: lazy(() => import('./GoalView.tsx')),
    },
    {
      kind: 'subtask',
      icon: TasksIcon,
      wish: 440,
      title: ref => titleRef(ref)?.title ?? subtaskWords.subtask,
      Body: lazy(() => import('./SubtaskView.tsx')),
    },
    {
      kind: 'task',
      icon: TasksIcon,
      wish: 440,
      title: ref => titleRef(ref)?.title ?? tasksWords.untitled,
      Body: lazy(() => import('./TaskView.tsx')),
    },
  ],
  chatActions: [
    {
      id: 'remote-control',
      group: 'devices',
      words: phoneWords.steer,
      run: chat => void switchThread(chat),
      isOn: chat => remoteThread.get().thread?.conversationId === chat && remoteThread.get().thread!.enabled,
      isThere: chat => remoteThread.get().thread?.conversationId === chat,
      watch: remoteThread.subscribe,
    },
    {
      id: 'hand-over',
      group: 'devices',
      words: routineWords.handOver,
      run: chat => void handOver(chat),
      isThere: () => handovers.get().isThere,
      watch: handovers.subscribe,
    },
    {
      id: 'browser-companion',
      group: 'devices',
      words: phoneWords.toCompanion,
      run: chat => void sendToCompanion(chat),
      isThere: () => companions.get().list.length > 0,
      watch: companions.subscribe,
    },
  ],
};
