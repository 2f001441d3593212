/** What this computer tells Core that it can do, asked anew for each record: it follows the running companion. */
import {
  type CapabilityTier,
  DESKTOP_APP_SCRIPT_NATIVE_APPS_CAPABILITY,
  DESKTOP_OBSERVE_MERGE_DEVICE_CAPABILITY,
  DEVICE_CAPABILITIES_MAX,
} from '../../core-contracts/device-node/capabilities.ts';

export interface DeviceAbilities {
  platform: NodeJS.Platform;
  /** The service that acts on this computer's screen; null while there is none. */
  computer: {
    /** Whether the running companion offers a feature. */
    supports(feature: string): boolean;
    /** The capabilities of window, wait, drag, menu and file-dialog steps that the companion backs whole. */
    stepCapabilities(): readonly string[];
  } | null;
  appScriptsOn: boolean;
}

const ALWAYS = [
  'vesk_use',
  'desktop_dispatch',
  'desktop_native_control',
  'screen_capture',
  'screen_info',
  'app_list',
  'open_app',
  'window_list',
  'window_focus',
  'focus_app',
  'mouse_click',
  'type_text',
  'key_press',
  'scroll',
  'clipboard_read',
  'clipboard_write',
];

export function getDesktopDeviceCapabilities({ platform, computer, appScriptsOn }: DeviceAbilities): string[] {
  const mac = platform === 'darwin';
  const when = (holds: boolean | undefined, capability: string) => (holds ? [capability] : []);
  const all = [
    ...ALWAYS,
    // A command runs in the login shell, without a terminal.
    ...when(mac, 'run_command'),
    'project_file_save',
    'folder_auto_create',
    ...when(computer?.supports('ax-elements'), 'ax_elements'),
    ...when(computer?.supports('ax-focused'), 'hit_zoom_batch'),
    ...(computer?.stepCapabilities() ?? []),
    DESKTOP_OBSERVE_MERGE_DEVICE_CAPABILITY,
    ...when(mac && appScriptsOn, DESKTOP_APP_SCRIPT_NATIVE_APPS_CAPABILITY),
  ];
  return [...new Set(all)].slice(0, DEVICE_CAPABILITIES_MAX);
}

export const getDesktopDeviceCapabilityStatus = (capabilities: readonly string[]): Record<string, CapabilityTier> => ({
  ...Object.fromEntries(capabilities.map(capability => [capability, 'executable' as const])),
  vesk_use: 'executable',
  desktop_dispatch: 'executable',
  live_surface: 'interactive_only',
  mobile_handoff: 'stub',
});

export const getDesktopContinuitySupport = () => ({
  resumeSupport: {
    supported: true,
    sessionResume: true,
    taskResume: true,
    liveSurfaceResume: true,
    browserThreadResume: true,
    localProjectResume: true,
    metadata: { storage: 'local-desktop-session-store' },
  },
  handoffSupport: {
    supported: true,
    canOriginate: true,
    canReceive: true,
    deepLinkScheme: 'veskbrell',
    routes: ['web-to-desktop', 'desktop-to-web', 'desktop-to-mobile', 'mobile-to-desktop'],
    metadata: { app: 'veskbrell-desktop' },
  },
  permissions: { screen: 'unknown', accessibility: 'unknown', notifications: 'unknown' },
});
