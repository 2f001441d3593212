/** What a desktop can tell Core that it does. Core plans steps by these names. */

export const DESKTOP_OBSERVE_MERGE_DEVICE_CAPABILITY = 'observe_merge';
export const DESKTOP_APP_SCRIPT_NATIVE_APPS_CAPABILITY = 'app_script_native_apps';
export const DEVICE_CAPABILITIES_MAX = 64;

export type CapabilityTier = 'executable' | 'interactive_only' | 'stub';
