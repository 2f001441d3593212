/** Whether people let the assistant use their computers. */
import {
  DESKTOP_CONTROL_GRANT_SCOPE,
  DESKTOP_CONTROL_GRANT_TYPE,
  type DesktopControlGrantV1,
} from '../../../core-contracts/desktop-control/desktopControlGrantContracts.ts';
import { signedDeviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import type { Clock } from '../../../shared/clock.ts';
import { createListeners } from '../../../shared/listeners.ts';
import type { Core } from '../core.ts';
import type { Device } from '../device-node/devices.ts';
import { nodeIdOf } from '../runner/agentRuns.ts';
import { iso } from '../server/accounts.ts';
import { ok, refuse, serve } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';

type Place = Pick<Device, 'deviceId' | 'userId'>;
type Change = Partial<Pick<DesktopControlGrantV1, 'state' | 'sensitiveStepsAsk'>>;

export type DesktopGrants = ReturnType<typeof openDesktopGrants>;

export function openDesktopGrants({ records, clock }: { records: Records; clock: Clock }) {
  const grants = records.listed<DesktopControlGrantV1>('desktop-control-grants');
  const changed = createListeners<[place: Place, grant: DesktopControlGrantV1]>();
  const keyOf = ({ deviceId, userId }: Place) => `${userId} ${deviceId}`;

  const of = (place: Place): DesktopControlGrantV1 =>
    grants.get(keyOf(place)) ?? {
      type: DESKTOP_CONTROL_GRANT_TYPE,
      nodeId: nodeIdOf(place.deviceId),
      state: 'never',
      scope: DESKTOP_CONTROL_GRANT_SCOPE,
      grantedAt: null,
      revokedAt: null,
      grantedFrom: null,
      revokedFrom: null,
      sensitiveStepsAsk: true,
      version: 0,
      updatedAt: null,
    };

  return {
    of,
    /** Hears each change, before its answer goes out. */
    onChange: changed.add,
    /** `from`: on the computer itself, or by its owner from another device. */
    change(place: Place, { state, sensitiveStepsAsk }: Change, from: 'device_local' | 'remote_owner' = 'device_local') {
      const held = of(place);
      const now = iso(clock.now());
      const next: DesktopControlGrantV1 = {
        ...held,
        ...(state === 'granted' && { state, grantedAt: now, grantedFrom: 'device_local' }),
        ...(state === 'revoked' && { state, revokedAt: now, revokedFrom: from }),
        ...(sensitiveStepsAsk !== undefined && { sensitiveStepsAsk }),
        version: held.version + 1,
        updatedAt: now,
      };
      grants.put(keyOf(place), next);
      changed.tell(place, next);
      return next;
    },
  };
}

export const desktopGrantHandlers = ({ devices, desktopGrants }: Core) =>
  serve(signedDeviceRoutes, devices.signed, {
    controlGrant: {
      GET: ({ device }) => ok({ grant: desktopGrants.of(device) }),
      PUT({ device, body }) {
        const { state, sensitiveStepsAsk, expectedVersion } = body;
        const { version } = desktopGrants.of(device);
        if (expectedVersion !== undefined && expectedVersion !== version) {
          return refuse(409, 'desktop_control_grant_version_conflict', 'The grant was changed meanwhile.');
        }
        const grant = desktopGrants.change(device, {
          ...((state === 'granted' || state === 'revoked') && { state }),
          ...(typeof sensitiveStepsAsk === 'boolean' && { sensitiveStepsAsk }),
        });
        return ok({ grant });
      },
    },
  });
