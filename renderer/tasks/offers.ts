import { lazy } from 'react';
import { TasksIcon } from '../design/icons.tsx';
import { asks } from '../page/asks.ts';
import type { Offers } from '../page/slots.ts';
import { tasksWords } from './tasksWords.ts';

export const offers: Offers = {
  places: [
    {
      id: 'tasks',
      icon: TasksIcon,
      words: tasksWords.tasks,
      Page: lazy(() => import('./TasksPage.tsx')),
      badge: () => asks.get().list.length,
      watch: asks.subscribe,
    },
  ],
};
