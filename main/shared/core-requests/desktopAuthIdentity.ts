/** Who this desktop is to Core when somebody signs in, and words for failures that never carry a credential. */
import { baseAddress } from '../../../core-adapter/core-access/coreEndpoints.ts';
import { DESKTOP_CLIENT_ID, DESKTOP_PRODUCT_FORMS } from '../../../core-contracts/account/values.ts';
import { DESKTOP_CLIENT_ID_HEADER, PRODUCT_FORM_HEADER } from '../../../core-contracts/headers.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';

export {
  /** @public */
  DESKTOP_CLIENT_ID as VESKBRELL_DESKTOP_CLIENT_ID,
  /** @public */
  DESKTOP_PRODUCT_FORMS as VESKBRELL_DESKTOP_PRODUCT_FORMS,
} from '../../../core-contracts/account/values.ts';

export type DesktopProductForm = (typeof DESKTOP_PRODUCT_FORMS)[number];
type Environment = Readonly<Record<string, string | undefined>>;

export interface AuthEndpoints {
  coreBaseUrl: string;
  bffBaseUrl: string;
}

/** `web` signs in through the BFF instead of at Core: the operator's way back. */
export function resolveDesktopAuthRealmMode(env: Environment): 'web' | 'desktop' {
  return env['VESKBRELL_DESKTOP_AUTH_REALM']?.trim().toLowerCase() === 'web' ? 'web' : 'desktop';
}

export function desktopProductFormForPlatform(platform: string, env: Environment): DesktopProductForm {
  const wanted = env['VESKBRELL_DESKTOP_PRODUCT_FORM']?.trim();
  const form = DESKTOP_PRODUCT_FORMS.find(known => known === wanted);
  if (form) return form;
  if (platform === 'darwin') return 'veskbrell_desktop_macos';
  return platform === 'win32' ? 'veskbrell_desktop_windows' : 'veskbrell_desktop_shell';
}

/** From these two Core decides the realm of the token. Later requests are judged by the token alone and send neither. */
export function desktopAuthRealmHeaders(platform: string, env: Environment): Record<string, string> {
  return {
    [DESKTOP_CLIENT_ID_HEADER]: DESKTOP_CLIENT_ID,
    [PRODUCT_FORM_HEADER]: desktopProductFormForPlatform(platform, env),
  };
}

export interface PasswordAuthInput {
  action: 'login' | 'register';
  body: unknown;
  endpoints: AuthEndpoints;
  platform: string;
  env: Environment;
}

export function buildDesktopPasswordAuthRequest({ action, body, endpoints, platform, env }: PasswordAuthInput) {
  const desktop = resolveDesktopAuthRealmMode(env) === 'desktop';
  const headers: Record<string, string> = {
    Accept: 'application/json',
    'Content-Type': 'application/json',
    // The BFF refuses them: its realm is always the web's.
    ...(desktop && desktopAuthRealmHeaders(platform, env)),
  };
  return {
    url: `${authBase(endpoints, env)}/${action}`,
    init: { method: 'POST', headers, body: JSON.stringify(body) },
  };
}

export type AccountRoute = 'logout' | 'logout-all' | 'sessions' | { session: string };

/** The caller has tested the form of a session's id. */
export function desktopAuthAccountUrl(route: AccountRoute, endpoints: AuthEndpoints, env: Environment): string {
  const path = typeof route === 'string' ? route : `sessions/${encodeURIComponent(route.session.toWellFormed())}`;
  return `${authBase(endpoints, env)}/${path}`;
}

function authBase({ coreBaseUrl, bffBaseUrl }: AuthEndpoints, env: Environment): string {
  return resolveDesktopAuthRealmMode(env) === 'web'
    ? `${baseAddress(bffBaseUrl)}/api/auth`
    : `${baseAddress(coreBaseUrl)}/v1/auth`;
}

/** The token that a request presented, or the empty text. */
export function bearerTokenFromHeaders(headers: unknown): string {
  const value = authorizationOf(headers);
  const [, token = ''] = typeof value === 'string' ? (/^bearer\s+(.+)$/is.exec(value.trim()) ?? []) : [];
  return token;
}

function authorizationOf(headers: unknown): unknown {
  const names = (name: unknown) => typeof name === 'string' && name.toLowerCase() === 'authorization';
  if (Array.isArray(headers)) return headers.find(pair => Array.isArray(pair) && names(pair[0]))?.[1];
  if (!isRecord(headers)) return undefined;
  if (typeof headers['get'] === 'function') return headers['get']('authorization');
  return Object.entries(headers).findLast(([name]) => names(name))?.[1];
}

const BEARER = /bearer\s+\S+/gi;
const SIGNED_TOKEN = /(?<![\w-])[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}(?![\w-])/g;
// Also `access_token=…` and, in quoted JSON, `"password":"…"`.
const NAMED_SECRET = /(token|secret|password|authorization|api[_-]?key)\b["']?\s*[:=]\s*(?:"[^"]*"|\S+)/gi;

function plainText(value: unknown, max = 240): string {
  if (typeof value !== 'string') return '';
  const redacted = value
    .replace(/\s+/g, ' ')
    .trim()
    .replace(BEARER, 'Bearer [redacted]')
    .replace(SIGNED_TOKEN, '[redacted]')
    .replace(NAMED_SECRET, '$1=[redacted]');
  return cut(redacted, max);
}

/** A refused request in one line, such as `auth_invalid: Wrong password. (HTTP 401)`. */
export function describeAuthFailurePayload(status: number, data: unknown, fallback = 'Request failed'): string {
  const source = isRecord(data) ? data : {};
  const error = own(source, 'error');
  const nested = isRecord(error) ? error : {};
  const code = plainText(own(nested, 'code'), 120) || plainText(own(source, 'code'), 120);
  const message =
    plainText(own(nested, 'message')) ||
    plainText(error) ||
    plainText(own(source, 'message')) ||
    plainText(own(source, 'detail')) ||
    plainText(fallback);
  const prefix = code && !message.startsWith(code) ? `${code}: ` : '';
  const suffix = Number.isInteger(status) && status > 0 ? ` (HTTP ${status})` : '';
  return prefix + message + suffix;
}

/** Whatever was thrown, in one line. */
export function describeUnknownError(error: unknown): string {
  if (error instanceof Error) return plainText(error.message, 400) || plainText(error.name) || 'Error';
  if (typeof error === 'string') return plainText(error, 400) || 'Error';
  if (isRecord(error)) return describeAuthFailurePayload(0, error, 'Error');
  try {
    return plainText(String(error), 400);
  } catch {
    return 'Error';
  }
}
