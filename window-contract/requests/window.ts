/** The window itself, this computer and the application's own state. */
import { or, orNull, type Read, record, where } from '../../shared/reading/read.ts';
import { bool, cut } from '../../shared/reading/values.ts';
import { flag } from './arguments.ts';
import { rendererContextMenuItems } from './contextMenuItems.ts';
import { event } from './group.ts';
import { refusedWith, rejectingRequest, request } from './request.ts';
import { type RendererSettings, rendererSettings, settingReaders } from './settings.ts';

interface Summary<Mode extends string = string> {
  mode: Mode;
  label: string;
  detail: string;
}

/** Of what the application keeps on this computer: new things last until it quits, or some of the old ones were lost. */
export type StorageTrouble = 'unsaved' | 'damaged';

export interface AppState {
  identity: { deviceId: string; publicKeyPem: string; privateKeyPem: '' };
  pairing: { isPaired: false };
  connectionState: string;
  settings: RendererSettings;
  operatingProfile: {
    operating: string;
    account: string;
    memory: string;
    node: string;
    continuity: string;
    label: string;
    detail: string;
  };
  accountSummary: Summary;
  memorySummary: Summary;
  nodeSummary: Summary;
  nextActionSummary: { action: string; label: string; detail: string };
  storageTrouble?: StorageTrouble;
}

export interface SystemInfo {
  os: string;
  osVersion: string;
  arch: string;
  cpuModel: string;
  cpuCores: number;
  totalMemory: number;
  freeMemory: number;
  hostname: string;
  username: string;
  homeDir: string;
  uptime: number;
  appVersion: string;
  appPath: string;
  userData: string;
}

export interface ConfirmChoice {
  message: string;
  confirmLabel: string;
  cancelLabel?: string;
  detail?: string;
  destructive?: boolean;
}

export const CONFIRM_CHOICE_LIMITS = { message: 300, detail: 1000, label: 24 } as const;
/** Tabs and line breaks stay. */
const shown =
  (max: number) =>
  (value: unknown): string =>
    typeof value === 'string' ? cut(value.replace(/[\u0000-\u0008\u000b-\u001f]/g, ' ').trim(), max) : '';
/** Nothing can be asked without a message, or without a verb for its button. */
export const readConfirmChoice = where(
  record({
    message: shown(CONFIRM_CHOICE_LIMITS.message),
    detail: shown(CONFIRM_CHOICE_LIMITS.detail),
    confirmLabel: shown(CONFIRM_CHOICE_LIMITS.label),
    cancelLabel: shown(CONFIRM_CHOICE_LIMITS.label),
    destructive: flag,
  }),
  ({ message, confirmLabel }) => message !== '' && confirmLabel !== '',
);
export type ReadConfirmChoice = Read<typeof readConfirmChoice>;

export interface PageMenuItem {
  id: string;
  label: string;
  enabled?: boolean;
  separatorBefore?: boolean;
}

export interface CoreRequestRate {
  enabled: boolean;
  perMinute?: number;
  bySource?: Record<string, number>;
}

/** The code is `clear_all_data_` and why nothing was cleared; without one something went wrong on the way. */
export interface ClearDataAnswer {
  success: boolean;
  code?: string;
  /** The person thought better of it. */
  cancelled?: true;
}

export type IdentityFileAnswer = { success: boolean; path?: string; deviceId?: string; error?: string };

export const windowEvents = {
  /** The application ends: what the page would tell soon it tells now, and then says `putAway`. */
  'window:quitting': event<Record<string, never>>(),
};

export const windowRequests = {
  'window:minimize': request<[], void>()(),
  'window:maximize': request<[], void>()(),
  'window:close': request<[], void>()(),
  'window:quit': request<[], void>()(),
  'window:putAway': request<[], void>()(),
  'system:getInfo': request<[], SystemInfo>()(),
  'identity:get': request<[], { deviceId: string; publicKey: string }>()(),
  'identity:export': request<[], IdentityFileAnswer>()(),
  'identity:import': request<[], IdentityFileAnswer>()(),
  'app:getState': request<[], AppState>()(),
  'app:saveSettings': request<[settings: Partial<RendererSettings>], RendererSettings>()(rendererSettings),
  'app:clearAllData': request<[], ClearDataAnswer>()(),
  /** Clears as well, and the application quits a moment after the answer. */
  'app:uninstall': request<[], ClearDataAnswer>()(),
  'app:setUiLocale': request<[language: 'zh' | 'en'], unknown>()(orNull(settingReaders.language)),
  'appearance:setThemePreference': request<[theme: 'light' | 'dark' | 'system'], unknown>()(
    orNull(settingReaders.theme),
  ),
  'dialog:confirmChoice': rejectingRequest(
    refusedWith(false, request<[choice: ConfirmChoice], boolean>()(readConfirmChoice)),
  ),
  'contextMenu:popup': rejectingRequest(request<[items: PageMenuItem[]], string | null>()(rendererContextMenuItems)),
  'developer:coreRequestRate': request<[], CoreRequestRate>()(),
  'developer:setTimelineDiagnosticsForwarding': rejectingRequest(request<[on: boolean], boolean>()(or(bool, false))),
};
