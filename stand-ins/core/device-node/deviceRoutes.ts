import { deviceBffRoutes, deviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import type { Core } from '../core.ts';
import type { AskedByUser } from '../server/accounts.ts';
import { notFound, ok, serve } from '../server/handlers.ts';

export function deviceHandlers({ accounts, devices, approvalKeys }: Core) {
  function heartbeat({ account, values, body }: AskedByUser & { values: { deviceId: string } }) {
    const device = devices.get(values.deviceId);
    if (device?.userId !== account.userId) return notFound('device');
    devices.seen(device, body);
    return ok();
  }
  return [
    ...serve(deviceRoutes, accounts.signedIn, { register: devices.register, heartbeat }),
    ...serve(deviceBffRoutes, accounts.signedIn, {
      heartbeat,
      unlink({ account, values }) {
        const device = devices.get(values.deviceId);
        if (device?.userId !== account.userId) return notFound('device');
        devices.unlink(device);
        return ok();
      },
      remoteApprovalKey: () => ok(approvalKeys.current()),
    }),
  ];
}
