/** Tells the window what the system has taken back, such as after one of its updates: it had been allowed at the first check. */
import type {
  PermissionOnboarding,
  SystemPermission,
  SystemPermissions,
} from '../../window-contract/requests/permissions.ts';

/** What the system does not say is not known to be lost. */
const LOST: readonly string[] = ['not-determined', 'denied', 'restricted', 'manual-check-required'];

export interface PermissionRepairOptions {
  snapshot(): SystemPermissions;
  onboarding(): PermissionOnboarding;
  tell(lost: { permissions: SystemPermission[] }): void;
}

export function createPermissionRepair({ snapshot, onboarding, tell }: PermissionRepairOptions) {
  let told = '';
  function look(): void {
    const now = snapshot();
    const permissions = onboarding().readyBaseline.filter(name => LOST.includes(now[name].state));
    if (permissions.join() === told) return;
    told = permissions.join();
    tell({ permissions });
  }
  return {
    look,
    /** It has heard nothing yet. */
    pageCame(): void {
      told = '';
      look();
    },
  };
}
