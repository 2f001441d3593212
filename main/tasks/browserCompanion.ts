/** Work for a companion in one of the person's browsers. */
import {
  type BrowserCompanion,
  normalizeBrowserAgentInfo,
  normalizeBrowserDispatchInfo,
  sanitizeBrowserDispatchContext,
} from '../../core-adapter/tasks/browserDispatch.ts';
import { browserCompanionRoutes } from '../../core-contracts/tasks/relayedRoutes.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { type JsonRecord, own } from '../../shared/reading/read.ts';
import type { DispatchAnswer, DispatchRequest } from '../../window-contract/requests/browserCompanion.ts';
import type { JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import { normalizeBrowserDispatchMode } from '../shared/platform/browserDispatchContracts.ts';
import { normalizeDesktopDeviceRegistrySnapshot } from '../shared/platform/deviceRegistryContracts.ts';
import type { Relay } from './relays.ts';

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const ofBff = { base: 'bff', isDone: ({ ok }: JsonAnswer) => ok } as const;

export function createBrowserCompanion(relay: Relay, clock: Clock = systemClock) {
  const dispatched = (body: JsonRecord, target: BrowserCompanion | null): DispatchAnswer => {
    const dispatch = normalizeBrowserDispatchInfo(own(body, 'dispatch'), normalizeBrowserDispatchMode);
    if (!dispatch) return { success: false, error: 'Browser dispatch response was incomplete' };
    const companions = target ? { browserAgents: [target] } : {};
    const deviceRegistry = normalizeDesktopDeviceRegistrySnapshot(body, companions);
    return { success: true, dispatch, targetDevice: target, deviceRegistry };
  };

  function bodyOf(asked: DispatchRequest, instruction: string): JsonRecord {
    const context = sanitizeBrowserDispatchContext(asked, instruction, clock.now());
    const mode = normalizeBrowserDispatchMode(asked.mode);
    const { targetDeviceId, quickMode = mode !== 'ask', threadId = context['planId'] } = asked;
    return { instruction, targetDeviceId, mode, quickMode, threadId, context };
  }

  return {
    handlers: {
      'browser:listAgents': () =>
        relay(
          {
            ...ofBff,
            signIn: 'Sign in to use Browser Companion dispatch.',
            failed: 'Failed to load Browser Companion devices',
            path: browserCompanionRoutes.list.path({ limit: 20 }),
          },
          body => {
            const listed = own(body, 'devices');
            const devices = (Array.isArray(listed) ? listed : []).flatMap(one => normalizeBrowserAgentInfo(one) ?? []);
            const deviceRegistry = normalizeDesktopDeviceRegistrySnapshot(body, { browserAgents: devices });
            return { success: true as const, devices, deviceRegistry };
          },
        ),
      'browser:createDispatch': (_event: unknown, asked: DispatchRequest) => {
        const instruction = asked.instruction.trim();
        return relay(
          {
            ...ofBff,
            signIn: 'Sign in to dispatch work to a Browser Companion.',
            method: 'POST',
            failed: 'Failed to create browser dispatch',
            missing: 'Instruction is required',
            path: instruction === '' ? null : browserCompanionRoutes.create.path(),
            body: bodyOf(asked, instruction),
          },
          body => dispatched(body, normalizeBrowserAgentInfo(own(body, 'targetDevice'))),
        );
      },
      'browser:getDispatch': (_event: unknown, id: unknown) =>
        relay(
          {
            ...ofBff,
            signIn: 'Sign in to inspect Browser Companion dispatches.',
            withoutHeartbeat: true,
            failed: 'Failed to load browser dispatch',
            missing: 'Dispatch id is required',
            path: browserCompanionRoutes.get.pathOrNull({ browserDispatchId: trimmed(id) }),
          },
          body => dispatched(body, null),
        ),
    },
  };
}
