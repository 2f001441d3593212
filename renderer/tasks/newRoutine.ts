import type { RoutineDraft } from '../../core-adapter/tasks/routines.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { ask, isRefusal } from '../state/bridge.ts';

/** Core may have it although its answer was lost: who tried again would have the same work done twice each time. */
export async function addRoutine(draft: RoutineDraft, { routines }: Pick<WindowApi, 'routines'>) {
  const before = await ask(routines.list());
  const answer = await ask(routines.create(draft));
  if (!isRefusal(answer) || isRefusal(before)) return answer;
  const now = await ask(routines.list());
  if (isRefusal(now)) return answer;
  const earlier = new Set(before.routines.map(({ id }) => id));
  const isIt = (one: RoutineDraft) =>
    one.name?.trim() === draft.name?.trim() && one.prompt?.trim() === draft.prompt?.trim();
  const routine = now.routines.find(one => !earlier.has(one.id) && isIt(one));
  return routine ? { success: true as const, routine } : answer;
}
