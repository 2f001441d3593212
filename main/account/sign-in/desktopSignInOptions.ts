/** Which ways to sign in this Core offers, and how it refuses a password. */
import { unclassifiedRefusalCode } from '../../../core-adapter/account/signInFailureCode.ts';
import { baseAddress, coreTargetOfUrl } from '../../../core-adapter/core-access/coreEndpoints.ts';
import { authRoutes } from '../../../core-contracts/account/routes.ts';
import { coreErrorMessage } from '../../../shared/coreErrorBody.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { SignInOptions } from '../../../window-contract/requests/account.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';

export const THIRD_PARTY_SIGN_IN_WEB_ONLY_ERROR =
  'Third-party sign-in is available on the web; use email and password here.';

const PROVIDERS_TIMEOUT_MS = 4_000;

/** The cloud's Core answers for each provider when it is clicked. A local one has to name some first. */
export function thirdPartySignInFrom(coreBaseUrl: string, providers: unknown): SignInOptions['thirdPartySignIn'] {
  if (coreTargetOfUrl(coreBaseUrl) === 'cloud') return 'available';
  const named = isRecord(providers) && own(providers, 'available') === true ? own(providers, 'providers') : null;
  return Array.isArray(named) && named.length > 0 ? 'available' : 'web_only';
}

export async function resolveDesktopSignInOptions(of: {
  coreBaseUrl: string;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
}): Promise<SignInOptions> {
  const base = baseAddress(of.coreBaseUrl);
  if (coreTargetOfUrl(base) === 'cloud') return { thirdPartySignIn: 'available' };
  try {
    const url = base + authRoutes.ssoProviders.path();
    const options = { headers: { Accept: 'application/json' }, timeoutMs: PROVIDERS_TIMEOUT_MS };
    const { ok, data } = await of.fetchJson(url, options);
    return { thirdPartySignIn: thirdPartySignInFrom(base, ok ? data : null) };
  } catch {
    return { thirdPartySignIn: 'web_only' };
  }
}

/** Core's code for a refused password, or null when it gave none of a usable form. */
export function passwordAuthRefusalCode(data: unknown): string | null {
  if (!isRecord(data)) return null;
  const error = own(data, 'error');
  for (const value of [isRecord(error) ? own(error, 'code') : null, own(data, 'code')]) {
    const code = typeof value === 'string' ? value.trim() : '';
    if (code !== '') return /^[A-Za-z0-9_.-]{1,80}$/.test(code) ? code : null;
  }
  return null;
}

/** For the log: never the e-mail, nor Core's words, which may repeat it. */
export function passwordAuthRefusalLog(action: string, status: number, data: unknown): string {
  const what = action === 'login' ? 'sign-in' : 'registration';
  const code = passwordAuthRefusalCode(data) ?? 'no_code';
  return `Password ${what} refused by Core: ${code} (HTTP ${Number.isInteger(status) ? status : 0}).`;
}

/** What the dialog is answered. */
export const passwordAuthRefusal = (status: number, data: unknown, fallback: string) => ({
  success: false as const,
  error: coreErrorMessage(data) ?? fallback,
  code: passwordAuthRefusalCode(data) ?? unclassifiedRefusalCode(status),
  status,
});
