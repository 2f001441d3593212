/** Companions that work in the person's own browsers. */
import type { BrowserCompanion, BrowserDispatch } from '../../core-adapter/tasks/browserDispatch.ts';
import type { DeviceRegistrySnapshot } from '../../core-contracts/domains/devices/registry.ts';
import { ifReads, or, type Read, record } from '../../shared/reading/read.ts';
import { bool, object, text } from '../../shared/reading/values.ts';
import { idOrNull } from './arguments.ts';
import { plainRequest, type Refusal, request } from './request.ts';

const dispatchRequest = record({
  instruction: or(text(), ''),
  targetDeviceId: ifReads(text()),
  mode: ifReads(text()),
  quickMode: ifReads(bool),
  threadId: ifReads(text()),
  /** What of it goes out is chosen again. */
  context: ifReads(object),
});
export type DispatchRequest = Read<typeof dispatchRequest>;
export type DispatchAnswer =
  | {
      success: true;
      dispatch: BrowserDispatch;
      targetDevice: BrowserCompanion | null;
      deviceRegistry: DeviceRegistrySnapshot;
    }
  | Refusal;

export const browserCompanionRequests = {
  'browser:listAgents': request<
    [],
    { success: true; devices: BrowserCompanion[]; deviceRegistry: DeviceRegistrySnapshot } | Refusal
  >()(),
  'browser:createDispatch': plainRequest<DispatchAnswer>()(or(dispatchRequest, { instruction: '' })),
  'browser:getDispatch': request<[dispatchId: string], DispatchAnswer>()(idOrNull),
};
