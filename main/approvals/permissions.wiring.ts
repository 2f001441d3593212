import { shell, systemPreferences } from 'electron';
import type { PermissionOnboardingChange } from '../../window-contract/requests/permissions.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { createRoutePort, routeBridge } from '../shared/core-requests/routeBridge.ts';
import { desktopSystem, mainWindow } from '../shared/processWide.wiring.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import { createOsPermissions } from './osPermissions.ts';
import { normalizePermissionAutoRequest } from './permissionAutoRoutes.ts';
import {
  readPermissionOnboarding,
  resetPermissionOnboarding,
  updatePermissionOnboarding,
} from './permissionOnboarding.ts';
import { createPermissionRepair } from './permissionRepair.ts';

const TIMEOUT_MS = 15_000;

export interface DesktopPermissionsHub {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  userToken(): string;
  sendToRenderer(channel: string, payload: unknown): void;
}

/** What the system allows, and what Core decides by itself. */
export function openDesktopPermissions({ store, userToken, sendToRenderer }: DesktopPermissionsHub) {
  const system = createOsPermissions({
    platform: desktopSystem(),
    mediaAccess: kind => systemPreferences.getMediaAccessStatus(kind),
    askForMicrophone: () => systemPreferences.askForMediaAccess('microphone'),
    isAccessibilityTrusted: prompt => systemPreferences.isTrustedAccessibilityClient(prompt),
    openExternal: url => shell.openExternal(url),
  });
  const repair = createPermissionRepair({
    snapshot: system.snapshot,
    onboarding: () => readPermissionOnboarding(store),
    tell: lost => sendToRenderer('permissions:repairNeeded', lost),
  });
  const askCore = routeBridge({
    normalise: normalizePermissionAutoRequest,
    request: createRoutePort({ fetchJson, userToken, baseUrl: CORE_REQUEST_BASES.gateway, timeoutMs: TIMEOUT_MS }),
  });
  return {
    handlers: withoutEvent({
      'permissions:snapshot': () => system.snapshot(),
      'permissions:request': system.handlePermissionRequest,
      'permissions:openSettings': system.handleOpenSystemSettings,
      'permissions:openComputerSettings': system.handleOpenComputerPermissionSettings,
      'permissions:onboarding'() {
        repair.pageCame();
        return readPermissionOnboarding(store);
      },
      'permissions:updateOnboarding': (change: PermissionOnboardingChange) => updatePermissionOnboarding(store, change),
      'permissions:resetOnboarding': () => resetPermissionOnboarding(store),
      'permissionAuto:request': askCore,
    }),
    /** Who changes what the system allows does so in another window. */
    start: () => void mainWindow()?.on('focus', repair.look),
  };
}
