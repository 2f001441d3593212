/** What the system allows this application, and how far VeskBrell decides by itself. */
import { ifReads, or, type Read, readable, record } from '../../shared/reading/read.ts';
import { bool, oneOf, text } from '../../shared/reading/values.ts';
import { idOrNull, routed } from './arguments.ts';
import { event } from './group.ts';
import { plainRequest, type Refusal, request } from './request.ts';

export const SYSTEM_PERMISSIONS = ['camera', 'microphone', 'screen', 'notifications', 'accessibility'] as const;
export type SystemPermission = (typeof SYSTEM_PERMISSIONS)[number];
export type SystemPermissionState =
  'not-determined' | 'granted' | 'denied' | 'restricted' | 'unknown' | 'manual-check-required' | 'not-applicable';

export interface SystemPermissionEntry {
  state: SystemPermissionState;
  detail: string;
  canOpenSettings: boolean;
}
export type SystemPermissions = Record<SystemPermission, SystemPermissionEntry>;

/** How the permission check of the first start went. */
export interface PermissionOnboarding {
  /** Whether it was ever gone through or asked for again. */
  recorded: boolean;
  completed: boolean;
  completedAt: string | null;
  resetAt: string | null;
  readyBaseline: SystemPermission[];
}

export interface SystemPermissionAnswer {
  success: boolean;
  state?: SystemPermissionState;
  detail?: string;
  error?: string;
}

/** Something that a live session asks for; without a question it is decided or void. */
export interface LiveConsentNews {
  guidanceId: string;
  chat: string;
  question: { words: string; kinds: readonly string[]; since: number } | null;
}

export const readSystemPermissions = readable(oneOf(SYSTEM_PERMISSIONS));
const onboardingChange = record({ completed: ifReads(bool), readyKeys: ifReads(readSystemPermissions) });
export type PermissionOnboardingChange = Read<typeof onboardingChange>;

export const permissionRequests = {
  'permissions:snapshot': request<[], SystemPermissions | Refusal>()(),
  /** Asks the system, where it has something to ask. */
  'permissions:request': request<[permission: SystemPermission], SystemPermissionAnswer>()(idOrNull),
  'permissions:openSettings': request<[permission: SystemPermission], { success: true } | Refusal>()(idOrNull),
  'permissions:openComputerSettings': request<[kind: string], { success: true } | Refusal>()(idOrNull),
  'permissions:onboarding': request<[], PermissionOnboarding | Refusal>()(),
  'permissions:updateOnboarding': plainRequest<PermissionOnboarding | Refusal>()(or(onboardingChange, {})),
  'permissions:resetOnboarding': request<[], PermissionOnboarding | Refusal>()(),

  'liveConsent:waiting': request<[], LiveConsentNews[] | Refusal>()(),
  'liveConsent:decide': request<[guidanceId: string, isAllowed: boolean], { success: true } | Refusal>()(
    text(512),
    bool,
  ),

  /** Core's routes about deciding by itself, and no others. 404 where Core has switched it off. */
  'permissionAuto:request': routed(),
};

export const permissionEvents = { 'liveConsent:news': event<LiveConsentNews>() };
