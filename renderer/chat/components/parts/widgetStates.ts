/** What a widget keeps lies with Core. */
import {
  fitsSandboxState,
  readUiSandboxComponentState,
  type UiSandboxStateOutcome,
} from '../../../../core-adapter/ui-components/widgets/widgetState.ts';
import { runRoutes } from '../../../../core-contracts/run-stream/routes.ts';
import { createWorkInTurn } from '../../../../shared/workByKey.ts';
import { api, ask, isRefusal } from '../../../state/bridge.ts';

type Outcome = Promise<UiSandboxStateOutcome>;

async function exchange(runId: string, componentId: string, body?: object) {
  const asked = { runId, componentId };
  const path = runRoutes.uiComponentState.pathOrNull(asked);
  if (!path) return null;
  const answer = await ask(api.core.localRunnerRelayRequest(path, body && { method: 'PUT', body }));
  return isRefusal(answer) ? null : readUiSandboxComponentState(answer.payload, asked);
}

const withCore = (runId: string, componentId: string) => ({
  async load(): Outcome {
    const held = await exchange(runId, componentId);
    return held ? { ok: true, revision: held.revision, state: held.data } : { ok: false, reasonCode: 'unavailable' };
  },
  async save(data: unknown): Outcome {
    const held = await exchange(runId, componentId, { state: { kind: 'sandbox', data } }); // assumed
    return held ? { ok: true, revision: held.revision } : { ok: false, reasonCode: 'not_saved' };
  },
});

const inTurn = createWorkInTurn<string>();
/** Loading and saving by turns can't be put together. */
const MOST_IN_LINE = 20;

/**
 * Answers a widget's requests one after the other, so that what it saved last is what stays. It may save at each move of a
 * slider: of what waits meanwhile only the newest goes to Core, and its outcome is that of all. So it is with what it loads.
 */
export function createWidgetStates(runId: string, componentId: string, core = withCore(runId, componentId)) {
  let waiting: { data?: { newest: unknown }; outcome: Outcome } | null = null;
  let inLine = 0;
  const wait = (data?: { newest: unknown }): Outcome => {
    if (inLine === MOST_IN_LINE) return Promise.resolve({ ok: false, reasonCode: 'busy' });
    inLine++;
    const outcome = inTurn(`${runId} ${componentId}`, () => {
      inLine--;
      if (waiting?.outcome === outcome) waiting = null;
      return data ? core.save(data.newest) : core.load();
    });
    waiting = { ...(data && { data }), outcome };
    return outcome;
  };
  return {
    /** What is saved after this is not what it asks for. */
    load: (): Outcome => (waiting && !waiting.data ? waiting.outcome : wait()),
    save(newest: unknown): Outcome {
      if (!fitsSandboxState(newest)) return Promise.resolve({ ok: false, reasonCode: 'too_large' });
      if (!waiting?.data) return wait({ newest });
      waiting.data.newest = newest;
      return waiting.outcome;
    },
  };
}
