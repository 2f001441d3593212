/** Of which runs this computer keeps screenshots: of an earlier run only its events tell, which nobody reads without need. */
import { operationAnswer } from '../../page/operation.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';

export const picturedRuns = createStore<ReadonlySet<string>>(new Set());

async function find(): Promise<void> {
  const kept = await ask(operationAnswer(api.localRunner.listEvidence()));
  if (!isRefusal(kept)) picturedRuns.set(new Set(kept.runs.map(({ runId }) => runId)));
}

let isLooking = false;
/** All answers of a chat ask at once, and are told by one request. */
export function lookForPictures(): void {
  if (isLooking) return;
  isLooking = true;
  void find().finally(() => {
    isLooking = false;
  });
}
// After a start the chat is there before the Runner.
api.localRunner.onStatus(({ lifecycle }) => void (lifecycle === 'running' && lookForPictures()));
