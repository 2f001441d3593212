import type { RoutineDraft } from '../../core-adapter/tasks/routines.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { doneOnce, newIn } from '../page/answers.ts';
import { ask, isRefusal } from '../state/bridge.ts';

/** Core may have it although its answer was lost: who tried again would have the same work done twice each time. */
export async function addRoutine(draft: RoutineDraft, { routines }: Pick<WindowApi, 'routines'>) {
  const list = async () => {
    const answer = await ask(routines.list());
    return isRefusal(answer) ? null : answer.routines;
  };
  const isIt = (one: RoutineDraft) =>
    one.name?.trim() === draft.name?.trim() && one.prompt?.trim() === draft.prompt?.trim();
  let before: Awaited<ReturnType<typeof list>> = null;
  return doneOnce(
    ['routine', draft],
    async () => {
      before = await list();
      return routines.create(draft);
    },
    async () => {
      const routine = await newIn(before, list, isIt);
      return routine && { success: true as const, routine };
    },
  );
}
