/** What the system lets this application do, as far as each system says so. */
import { messageOf } from '../../shared/messageOf.ts';
import { oneOf } from '../../shared/reading/values.ts';
import {
  SYSTEM_PERMISSIONS,
  type SystemPermission,
  type SystemPermissionAnswer,
  type SystemPermissionEntry,
  type SystemPermissionState,
  type SystemPermissions,
} from '../../window-contract/requests/permissions.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';

export interface OsPermissionsOptions {
  platform: NodeJS.Platform;
  /** Of macOS and Windows. */
  mediaAccess(kind: 'microphone' | 'screen'): string;
  askForMicrophone(): Promise<boolean>;
  /** Whether the application may control others. `prompt` lets macOS ask. */
  isAccessibilityTrusted(prompt: boolean): boolean;
  openExternal(url: string): Promise<unknown>;
}

const CAMERA: SystemPermissionEntry = {
  state: 'not-applicable',
  detail: 'VeskBrell has no camera feature and never asks for the camera.',
  canOpenSettings: false,
};

const MAC_PANE = 'x-apple.systempreferences:com.apple.preference.security?';
const MAC_LINKS: Record<SystemPermission, string> = {
  camera: `${MAC_PANE}Privacy_Camera`,
  microphone: `${MAC_PANE}Privacy_Microphone`,
  screen: `${MAC_PANE}Privacy_ScreenCapture`,
  notifications: 'x-apple.systempreferences:com.apple.Notifications-Settings.extension',
  accessibility: `${MAC_PANE}Privacy_Accessibility`,
};
const WINDOWS_LINKS: Partial<Record<SystemPermission, string>> = {
  camera: 'ms-settings:privacy-webcam',
  microphone: 'ms-settings:privacy-microphone',
  notifications: 'ms-settings:notifications',
  accessibility: 'ms-settings:easeofaccess',
};
const COMPUTER_PANES: Readonly<Record<string, string>> = {
  'screen-recording': 'Privacy_ScreenCapture',
  accessibility: 'Privacy_Accessibility',
  'input-monitoring': 'Privacy_ListenEvent',
};

export function getSystemSettingsUrl(permission: SystemPermission, platform: NodeJS.Platform): string | null {
  if (platform === 'darwin') return MAC_LINKS[permission];
  return (platform === 'win32' && WINDOWS_LINKS[permission]) || null;
}

const entry = (state: SystemPermissionState, detail: string, canOpenSettings: boolean): SystemPermissionEntry => ({
  state,
  detail,
  canOpenSettings,
});
const readPermission = oneOf(SYSTEM_PERMISSIONS);
const readAccess = oneOf(['not-determined', 'granted', 'denied', 'restricted', 'unknown']);

export function createOsPermissions(options: OsPermissionsOptions) {
  const { platform, mediaAccess, askForMicrophone, isAccessibilityTrusted, openExternal } = options;

  function access(kind: 'microphone' | 'screen'): SystemPermissionState {
    try {
      return readAccess(mediaAccess(kind)) ?? 'unknown';
    } catch {
      return 'unknown';
    }
  }

  function snapshot(): SystemPermissions {
    if (platform === 'darwin') {
      return {
        camera: CAMERA,
        microphone: entry(
          access('microphone'),
          'Microphone access is required for voice input and audio capture on macOS.',
          true,
        ),
        screen: entry(
          access('screen'),
          'Screen Recording must be enabled for full-screen capture and visual context on macOS.',
          true,
        ),
        notifications: entry('unknown', 'Notification permission is requested from the VeskBrell window.', true),
        accessibility: entry(
          isAccessibilityTrusted(false) ? 'granted' : 'manual-check-required',
          'Desktop automation on macOS depends on Accessibility trust in System Settings.',
          true,
        ),
      };
    }
    if (platform === 'win32') {
      return {
        camera: CAMERA,
        microphone: entry(
          'unknown',
          'Windows does not report this privacy state to apps. Use the request action to ask for microphone access.',
          true,
        ),
        screen: entry('unknown', 'Screen capture is requested at runtime from the desktop UI on Windows.', false),
        notifications: entry('unknown', 'Notification permission is requested from the desktop UI on Windows.', true),
        accessibility: entry(
          'not-applicable',
          'Windows desktop automation does not use a separate macOS-style Accessibility consent screen.',
          false,
        ),
      };
    }
    return {
      camera: CAMERA,
      microphone: entry('unknown', 'Microphone access must be tested on the current Linux desktop session.', false),
      screen: entry('unknown', 'Screen capture availability depends on the active Linux desktop environment.', false),
      notifications: entry('unknown', 'Notification support depends on the active Linux desktop environment.', false),
      accessibility: entry(
        'unknown',
        'Accessibility automation depends on the active Linux desktop environment.',
        false,
      ),
    };
  }

  async function open(url: string): Promise<{ success: true } | Refusal> {
    try {
      await openExternal(url);
      return { success: true };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }
  const unknownName = { success: false, error: 'There is no such permission.' } as const;

  return {
    snapshot,

    async handlePermissionRequest(asked: unknown): Promise<SystemPermissionAnswer> {
      const permission = readPermission(asked);
      if (!permission) return unknownName;
      if (platform === 'darwin' && permission === 'accessibility') {
        return isAccessibilityTrusted(true)
          ? { success: true, state: 'granted', detail: 'Computer control is ready for desktop helper actions.' }
          : {
              success: false,
              state: 'manual-check-required',
              detail: 'Enable VeskBrell in System Settings, then return here and refresh.',
              error: 'Accessibility permission still needs to be enabled in System Settings.',
            };
      }
      // The system is never asked: macOS would end the application for it.
      if (permission === 'camera') return { success: false, state: CAMERA.state, detail: CAMERA.detail };
      if (platform === 'darwin' && permission === 'microphone') {
        try {
          const isGranted = await askForMicrophone();
          const { state } = snapshot().microphone;
          return isGranted
            ? { success: true, state, detail: 'Microphone access is ready for voice input.' }
            : {
                success: false,
                state,
                detail: 'Microphone access was denied. Review System Settings before retrying.',
                error: 'Microphone access was denied by macOS.',
              };
        } catch (error) {
          return { success: false, error: messageOf(error) };
        }
      }
      const { state, detail } = snapshot()[permission];
      return { success: true, state, detail };
    },

    async handleOpenSystemSettings(asked: unknown): Promise<{ success: true } | Refusal> {
      const permission = readPermission(asked);
      if (!permission) return unknownName;
      const url = getSystemSettingsUrl(permission, platform);
      if (url) return open(url);
      const error = 'No system settings deep link is available for this permission on the current platform.';
      return { success: false, error };
    },

    handleOpenComputerPermissionSettings: (kind: unknown) =>
      open(
        MAC_PANE +
          ((Object.hasOwn(COMPUTER_PANES, String(kind)) && COMPUTER_PANES[String(kind)]) || 'Privacy_Accessibility'),
      ),
  };
}
