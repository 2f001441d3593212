/** Looks at what VeskBrell does on another computer of the account, and steers it, through Core's relay. */
import {
  type AppRemoteCall,
  type AppRemoteCallKind,
  type AppRemoteToolResult,
  appRemoteCallPath,
  appRemoteControlCallPath,
  parseAppRemoteCallResponse,
  parseAppRemoteNodeStatus,
} from '../../../core-adapter/tasks/appRemoteCalls.ts';
import { localRunnerRoutes } from '../../../core-contracts/runner/routes.ts';
import { pause, steadyNow, systemClock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { part } from '../../page/answers.ts';
import { isRefusal, type Refusal } from '../../state/bridge.ts';

type Relay = Pick<WindowApi['core'], 'localRunnerRelayRequest'>;
type Observation = Extract<AppRemoteToolResult, { ok: true }>['data'];

const WAIT_MS = 20_000;
const AGAIN_MS = 1_000;
/** Somebody may have to allow it on that computer. */
const GIVE_UP_MS = 10 * 60_000;
const refusal = (code: string | null, error?: string): Refusal => ({
  success: false,
  code: code ?? 'remote_call_failed',
  ...(error && { error }),
});

export const statusOfNode = (core: Relay, nodeId: string) =>
  part(core.localRunnerRelayRequest(localRunnerRoutes.nodeStatus.path({ nodeId })), ({ payload }) =>
    parseAppRemoteNodeStatus(payload),
  );

export interface RemoteCall {
  kind: AppRemoteCallKind;
  nodeId: string;
  tool: string;
  given?: object;
  /** Hears whether it waits for somebody at that computer. */
  waits?(forApproval: boolean): void;
}

/** A call is made once: what has no answer yet is asked after, never made again. */
export async function callNode(
  core: Relay,
  { kind, nodeId, tool, given = {}, waits }: RemoteCall,
  clock = systemClock,
): Promise<Observation | Refusal> {
  const path = appRemoteCallPath(kind, nodeId, tool);
  if (path === null) return refusal('remote_call_invalid');
  const read = ({ payload }: { payload?: unknown }) => parseAppRemoteCallResponse(payload);
  // assumed: the body is what the tool is given
  let call: AppRemoteCall | Refusal = await part(
    core.localRunnerRelayRequest(path, { method: 'POST', body: given }),
    read,
  );
  const now = steadyNow(clock);
  const end = now() + GIVE_UP_MS;
  while (!isRefusal(call) && call.result === null && call.resultCode === null) {
    waits?.(call.awaitingApproval);
    const later = appRemoteControlCallPath(nodeId, call.callId, WAIT_MS);
    if (later === null || now() > end) return refusal('remote_call_unanswered');
    await pause(clock, AGAIN_MS);
    call = await part(core.localRunnerRelayRequest(later), read);
  }
  if (isRefusal(call)) return call;
  const { result, resultCode } = call;
  if (result?.ok) return result.data;
  return refusal(result?.code ?? resultCode, result?.message);
}
