/** What the window sends with a sign-in, a registration or a purchase, made plain and bounded before it goes anywhere. */
import { isRecord } from '../../shared/reading/read.ts';
import { type Refusal, refusal } from './request.ts';

const NAME_MAX = 320;
const PASSWORD_MAX = 1024;

/** Text of at most `max` characters without a NUL. */
export function boundedString(value: unknown, max: number, { allowEmpty = false } = {}): value is string {
  return typeof value === 'string' && value.length <= max && !value.includes('\0') && (allowEmpty || value !== '');
}

export const invalidCredentialInput = (message = 'Invalid input.'): Refusal =>
  refusal('credential_input_invalid', message);

export const loginName = (value: unknown) => (boundedString(value, NAME_MAX) ? value : undefined);
export const loginPassword = (value: unknown) => (boundedString(value, PASSWORD_MAX) ? value : undefined);

/** The e-mailed code as people type it, with blanks and dashes between its digits. */
export function emailCodeInput(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > 32) return null;
  const digits = value.replace(/[\s-]+/g, '');
  return /^[0-9]{6}$/.test(digits) ? digits : null;
}

/** Whether it is an address at all is for Core to say. */
export function signupEmailInput(value: unknown): string | null {
  return (boundedString(value, NAME_MAX) && value.trim()) || null;
}

/** None is fine, and is null; a bad one is refused. */
export const optionalInviteCode = (value: unknown): string | null | undefined =>
  value === undefined || value === null || value === '' ? null : (inviteCodeInput(value) ?? undefined);

export function inviteCodeInput(value: unknown): string | null {
  const code = typeof value === 'string' ? value.trim() : '';
  return /^[A-Za-z0-9][A-Za-z0-9 -]{6,46}[A-Za-z0-9]$/.test(code) ? code : null;
}

export interface RegisterCredentials {
  email: string;
  password: string;
  name?: string;
  emailCode?: string;
  inviteCode?: string;
}

const REGISTRATION_KEYS = new Set(['email', 'password', 'name', 'inviteCode', 'emailCode']);

export function registerCredentialsInput(value: unknown): RegisterCredentials | null {
  if (!isPlainRecord(value) || Object.keys(value).some(key => !REGISTRATION_KEYS.has(key))) return null;
  const given = (key: string) => value[key] !== undefined && value[key] !== null && value[key] !== '';

  const inviteCode = given('inviteCode') ? inviteCodeInput(value['inviteCode']) : undefined;
  const emailCode = given('emailCode') ? emailCodeInput(value['emailCode']) : undefined;
  const email = signupEmailInput(value['email']);
  const { password } = value;
  const name = given('name') ? value['name'] : '';
  if (inviteCode === null || emailCode === null || email === null) return null;
  if (!boundedString(password, PASSWORD_MAX) || !boundedString(name, NAME_MAX, { allowEmpty: true })) return null;

  return {
    email,
    password,
    ...(name.trim() && { name: name.trim() }),
    ...(emailCode && { emailCode }),
    ...(inviteCode && { inviteCode }),
  };
}

/** None is fine, and is null: the purchase then takes the default package. A bad one is refused. */
export function optionalPackageId(value: unknown): string | null | undefined {
  if (value === undefined || value === null || value === '') return null;
  return typeof value === 'string' && /^[A-Za-z0-9_.-]{1,64}$/.test(value) ? value : undefined;
}

/** A record as data travels, not an instance of some class. */
function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (!isRecord(value)) return false;
  const parent: unknown = Object.getPrototypeOf(value);
  return parent === null || Object.getPrototypeOf(parent) === null;
}
