/** The signed-in user, their product tier and their profile, in the one form in which they are stored and shown. */
import type { DeviceRegistrySnapshot } from '../../core-contracts/domains/devices/registry.ts';
import { writtenJson } from '../../shared/json.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { cut } from '../../shared/reading/values.ts';

const TIERS = new Map([
  ['superadmin', 'power'],
  ['admin', 'power'],
  ['owner', 'power'],
  ['enterprise', 'power'],
  ['team', 'power'],
  ['plus', 'pro'],
  ['personal-pro', 'pro'],
  ['starter', 'personal'],
  ['standard', 'personal'],
  ['', 'free'],
]);

export function normalizeProductTierValue(label: unknown): string {
  const text = asText(label).trim().toLowerCase();
  return TIERS.get(text) ?? text;
}

/** Every field of Core's record, with these set over them. */
export interface UserRecord extends JsonRecord {
  id?: string | null;
  email: string;
  name: string;
  username: string;
  tier: string;
  plan: string;
}

/** It is stored with the settings, which are written whole each time. */
const LONGEST_NAME = 320;
const LARGEST_FIELD = 64 * 1024;
const fitting = (record: JsonRecord): JsonRecord =>
  Object.fromEntries(
    Object.entries(record).filter(([, value]) => (writtenJson(value)?.length ?? Infinity) <= LARGEST_FIELD),
  );

export function normalizeUserInfo<T>(value: T): T extends JsonRecord ? UserRecord : T;
export function normalizeUserInfo(value: unknown): unknown {
  if (!isRecord(value)) return value;
  const of = (key: string) => own(value, key);
  const id = cut(asText(of('id')), LONGEST_NAME);
  const email = named(of('email'));
  const username = named(of('username')) || named(of('name')) || (email.split('@', 1)[0] ?? '');
  const subscription = of('subscription');
  const plan = isRecord(subscription) ? subscription : {};
  const labels = [of('tier'), of('plan'), own(plan, 'tier'), own(plan, 'planId'), of('role')];
  const tier = normalizeProductTierValue(labels.find(label => asText(label) !== ''));
  return {
    ...fitting(withoutTokens(value)),
    ...(id !== '' && { id }),
    email,
    name: named(of('name')) || username,
    username: username || email,
    tier,
    plan: tier,
  };
}

const TOKEN_FIELDS = new Set(['token', 'authToken', 'accessToken']);

/** The record fit for the window, and for a file that anybody may read. */
export const withoutTokens = (value: object): JsonRecord =>
  Object.fromEntries(Object.entries(value).filter(([key]) => !TOKEN_FIELDS.has(key)));

/** The user record of what may be one, else null. */
export const userRecordOf = (value: unknown): UserRecord | null => (isRecord(value) ? normalizeUserInfo(value) : null);

const ACCOUNT_KEYS = ['id', 'userId', 'user_id', 'sub', 'email'] as const;

/** What tells the account of a record from others; the empty text when nothing does. */
export const accountIdOf = (user: unknown): string =>
  ACCOUNT_KEYS.map(key => (isRecord(user) ? asText(own(user, key) || '').trim() : '')).find(Boolean) ?? '';

/** Whom a log line names. */
export const userLabel = (user: UserRecord | null): string => user?.username || user?.email || 'unknown';

export interface AccountProfile {
  ok: boolean;
  user: UserRecord | null;
  providers: unknown[];
  devices: unknown[];
  gateways: unknown[];
  execution_targets: unknown[];
  workspaces: unknown[];
  /** What can act for the user; null where nothing can tell. */
  deviceRegistry: DeviceRegistrySnapshot | null;
}

export function normalizeAccountProfile(
  answer: unknown,
  readDeviceRegistry: (answer: unknown) => DeviceRegistrySnapshot | null = () => null,
): AccountProfile {
  const source = isRecord(answer) ? answer : {};
  const list = (key: string) => {
    const value = own(source, key);
    return Array.isArray(value) ? value : [];
  };
  return {
    ok: Boolean(own(source, 'ok')),
    user: userRecordOf(own(source, 'user')),
    providers: list('providers'),
    devices: list('devices'),
    gateways: list('gateways'),
    execution_targets: list('execution_targets'),
    workspaces: list('workspaces'),
    deviceRegistry: readDeviceRegistry(answer),
  };
}

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
const named = (value: unknown): string => cut(trimmed(value), LONGEST_NAME);

/** Never throws: an object without a text of its own has none. */
function asText(value: unknown): string {
  if (value === null || value === undefined) return '';
  try {
    return String(value);
  } catch {
    return '';
  }
}
