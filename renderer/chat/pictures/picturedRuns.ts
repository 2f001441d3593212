/** Of which runs this computer keeps screenshots: of an earlier run only its events tell, which nobody reads without need. */
import { operationAnswer } from '../../page/operation.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';

export const picturedRuns = createStore<ReadonlySet<string>>(new Set());

async function find(): Promise<void> {
  const kept = await ask(operationAnswer(api.localRunner.listEvidence()));
  if (!isRefusal(kept)) picturedRuns.set(new Set(kept.runs.map(({ runId }) => runId)));
}

const HOLDS_MS = 30_000;
let lookedAt = Number.NEGATIVE_INFINITY;
/** Every answer asks as it comes into sight, and what was found holds for a while. */
export function lookForPictures(): void {
  if (performance.now() - lookedAt < HOLDS_MS) return;
  lookedAt = performance.now();
  void find();
}
// After a start the chat is there before the Runner.
api.localRunner.onStatus(({ lifecycle }) => void (lifecycle === 'running' && find()));
