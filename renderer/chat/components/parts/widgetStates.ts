/** What a widget keeps lies with Core. */
import type { UiSandboxStateOutcome } from '../../../../core-adapter/ui-components/widgets/widgetState.ts';
import { readUiSandboxComponentState } from '../../../../core-adapter/ui-components/widgets/widgetState.ts';
import { runRoutes } from '../../../../core-contracts/run-stream/routes.ts';
import { api, ask, isRefusal } from '../../../state/bridge.ts';

async function exchange(runId: string, componentId: string, body?: object) {
  const asked = { runId, componentId };
  const path = runRoutes.uiComponentState.pathOrNull(asked);
  if (!path) return null;
  const answer = await ask(api.core.localRunnerRelayRequest(path, body && { method: 'PUT', body }));
  return isRefusal(answer) ? null : readUiSandboxComponentState(answer.payload, asked);
}

export async function loadWidgetState(runId: string, componentId: string): Promise<UiSandboxStateOutcome> {
  const held = await exchange(runId, componentId);
  return held ? { ok: true, revision: held.revision, state: held.data } : { ok: false, reasonCode: 'unavailable' };
}

export async function saveWidgetState(
  runId: string,
  componentId: string,
  data: unknown,
): Promise<UiSandboxStateOutcome> {
  const held = await exchange(runId, componentId, { state: { kind: 'sandbox', data } }); // assumed
  return held ? { ok: true, revision: held.revision } : { ok: false, reasonCode: 'not_saved' };
}
