/** Goals, bound to the window's own stores. */
import { lazy } from 'react';
import { asks, ongoingWork } from '../page/asks.ts';
import { api } from '../state/bridge.ts';
import { createGoals } from './goals.ts';

export const goals = createGoals({
  api,
  asks,
  now: ongoingWork,
  isVisible: () => document.visibilityState === 'visible',
  AnswerField: lazy(() => import('./GoalAnswer.tsx')),
});
