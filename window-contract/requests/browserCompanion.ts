/** Companions that work in the person's own browsers. */
import type { BrowserCompanion, BrowserDispatch } from '../../core-adapter/tasks/browserDispatch.ts';
import type { DeviceRegistrySnapshot } from '../../core-contracts/domains/devices/registry.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { idOrNull, recordOrNone } from './arguments.ts';
import { type Refusal, request } from './request.ts';

export interface DispatchRequest {
  instruction: string;
  targetDeviceId?: string;
  mode?: string;
  quickMode?: boolean;
  threadId?: string;
  context?: JsonRecord;
}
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
  'browser:createDispatch': request<[asked: DispatchRequest], DispatchAnswer>()(recordOrNone),
  'browser:getDispatch': request<[dispatchId: string], DispatchAnswer>()(idOrNull),
};
