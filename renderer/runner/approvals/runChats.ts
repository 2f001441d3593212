/** To which chat a run of the Runner belongs. */
import { BoundedMap } from '../../../shared/boundedMap.ts';
import { createListeners } from '../../../shared/listeners.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { operationAnswer } from '../../page/operation.ts';
import { ask, isRefusal } from '../../state/bridge.ts';

export interface RunRef {
  runId: string | null;
  rootId: string | null;
}

const KNOWN_RUNS = 256;

export function createRunChats(api: Pick<WindowApi, 'on' | 'localRunner'>) {
  const chats = new BoundedMap<string, string>(KNOWN_RUNS);
  const learned = createListeners<[runId: string]>(error => reportError(error));
  return {
    /** Null where nobody knows it, as with work that Core began by itself. */
    async chatOf({ runId, rootId }: RunRef): Promise<string | null> {
      if (runId === null) return null;
      const known = chats.get(runId);
      if (known) return known;
      const runs = await ask(operationAnswer(api.localRunner.listAgentRuns(rootId ?? undefined)));
      const run = isRefusal(runs) ? undefined : runs.find(one => one.runId === runId);
      return run?.conversationId ?? chats.get(run?.parentRunId ?? runId) ?? null;
    },
    /** Calls back with a run whose chat has become known. */
    onLearned: learned.add,
    start: () =>
      api.on('runtime:run', ({ sessionId, runId }) => {
        if (chats.get(runId) === sessionId) return;
        chats.set(runId, sessionId);
        learned.tell(runId);
      }),
  };
}
export type RunChats = ReturnType<typeof createRunChats>;
