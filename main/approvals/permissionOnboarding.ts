/**
 * How far the person has gone through the permission check of the first start. It is kept here: the window's own storage
 * belongs to the address of its pages, which may change.
 */
import { isRecord } from '../../shared/reading/read.ts';
import {
  type PermissionOnboarding,
  type PermissionOnboardingChange,
  readSystemPermissions,
  type SystemPermission,
} from '../../window-contract/requests/permissions.ts';

export const PERMISSION_ONBOARDING_STORE_KEY = 'permissionOnboarding';

interface Store {
  get(key: string): unknown;
  set(key: string, value: unknown): void;
}

const timeOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null);
const keysOf = (value: unknown): SystemPermission[] => [...new Set(readSystemPermissions(value))];

export function readPermissionOnboarding(store: Store): PermissionOnboarding {
  const stored = store.get(PERMISSION_ONBOARDING_STORE_KEY);
  const record = isRecord(stored) ? stored : {};
  const completedAt = timeOf(record['completedAt']);
  return {
    recorded: isRecord(stored),
    completed: completedAt !== null,
    completedAt,
    resetAt: timeOf(record['resetAt']),
    readyBaseline: keysOf(record['readyBaseline']),
  };
}

function keep(
  store: Store,
  { completedAt, resetAt, readyBaseline }: Omit<PermissionOnboarding, 'recorded' | 'completed'>,
) {
  store.set(PERMISSION_ONBOARDING_STORE_KEY, { completedAt, resetAt, readyBaseline });
  return readPermissionOnboarding(store);
}
const now = () => new Date().toISOString();

/** Nothing takes a completion back but the reset. */
export function updatePermissionOnboarding(
  store: Store,
  { completed = false, readyKeys = [] }: PermissionOnboardingChange,
): PermissionOnboarding {
  const { completedAt, resetAt, readyBaseline } = readPermissionOnboarding(store);
  return keep(store, {
    completedAt: completedAt ?? (completed ? now() : null),
    resetAt,
    readyBaseline: keysOf([...readyBaseline, ...readyKeys]),
  });
}

export const resetPermissionOnboarding = (store: Store): PermissionOnboarding =>
  keep(store, { completedAt: null, resetAt: now(), readyBaseline: [] });
