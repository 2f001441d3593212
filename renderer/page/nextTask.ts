/** Messages that VeskBrell is to keep in view as a task. */
import { createAlongNext } from './alongNext.ts';

const next = createAlongNext<true>();
/** Who keeps them; null where nobody does. */
let agentId: string | null = null;

export const nextTasks = {
  ...next,
  agentId: () => agentId,
  /** Their agent may do something else now. */
  keptBy(agent: string | null): void {
    if (agent === agentId) return;
    agentId = agent;
    next.clear();
  },
  add: (bag: string): void => next.add(bag, true),
};
