/** What a widget keeps lies with Core. */
import type { UiSandboxStateOutcome } from '../../../../core-adapter/ui-components/widgets/widgetState.ts';
import { readUiSandboxComponentState } from '../../../../core-adapter/ui-components/widgets/widgetState.ts';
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

/**
 * Answers a widget's requests one after the other, so that what it saved last is what stays. It may save at each move of a
 * slider: of what waits meanwhile only the newest goes to Core, and its outcome is that of all.
 */
export function createWidgetStates(runId: string, componentId: string, core = withCore(runId, componentId)) {
  let waiting: { newest: { data: unknown }; outcome: Outcome } | null = null;
  const next = (work: () => Outcome): Outcome => inTurn(`${runId} ${componentId}`, work);
  return {
    load(): Outcome {
      // What is saved after this is not what it asks for.
      waiting = null;
      return next(core.load);
    },
    save(data: unknown): Outcome {
      if (waiting) {
        waiting.newest.data = data;
        return waiting.outcome;
      }
      const newest = { data };
      const outcome = next(() => {
        if (waiting?.newest === newest) waiting = null;
        return core.save(newest.data);
      });
      waiting = { newest, outcome };
      return outcome;
    },
  };
}
