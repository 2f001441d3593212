/** Sign-in, the account and what it may use. */

import type { AuthSessionInvalidation } from '../../core-adapter/account/authSessionFailure.ts';
import { contentReportBody } from '../../core-adapter/account/contentReports.ts';
import { modelRoutingPreferenceBffRequest } from '../../core-adapter/account/modelRoutingPreferences.ts';
import { buildVeskBrellUserModelOrderBody, userModelBffRequest } from '../../core-adapter/account/userModels.ts';
import type { UserRecord } from '../../core-adapter/account/userRecord.ts';
import type { ProductContext } from '../../core-adapter/core-access/productContext.ts';
import type { ProductContextFacts } from '../../core-adapter/core-access/productContextFacts.ts';
import type { BetaPolicy } from '../../core-contracts/account/answers.ts';
import { isRecord, or, orNull } from '../../shared/reading/read.ts';
import { oneOf, text } from '../../shared/reading/values.ts';
import type {
  AccountBilling,
  AccountProfile,
  CreditPackage,
  ModelRouteInfo,
  ModelSelectionOptions,
  PaymentAnswer,
  TokenUsageSummary,
  UserInsights,
  UserInsightsProfile,
} from './accountPages.ts';
import { numberOrNull, parsed, recordOrNull } from './arguments.ts';
import {
  invalidCredentialInput,
  loginName,
  loginPassword,
  optionalInviteCode,
  optionalPackageId,
  type RegisterCredentials,
  registerCredentialsInput,
} from './credentialInputs.ts';
import { event, type PlainGroup, shaped } from './group.ts';
import { type IpcAnswer, refusal, refusedWith, rejectingRequest, request, unread } from './request.ts';

export type SignedInUser = UserRecord;

export type SignInAnswer = IpcAnswer & {
  user?: SignedInUser;
  /** Core took the credentials, and a later step failed: nobody is signed in now, whoever was before. */
  afterCoreAccepted?: true;
};

/** What stands as the error of a refusal for which Core had no words. */
export const WORDLESS_REFUSALS = { login: 'Login failed', register: 'Register failed' } as const;

export interface SignInOptions {
  /** `web_only`: no buttons for Google, Microsoft and Apple, but a line that they work on the web. */
  thirdPartySignIn: 'available' | 'web_only';
}

export interface SignedIn {
  user: SignedInUser | null;
  productContext: ProductContext | null;
  productContextFacts: ProductContextFacts;
}

/** The event `auth:updated`: what it leaves out has not changed. */
export interface AuthUpdate extends Partial<SignedIn> {
  user: SignedInUser | null;
  /** Why a sign-in in the browser failed, for the sign-in screen. */
  error?: string;
  provider?: string;
  /** The address that the browser came back with, without its secrets. */
  source?: string;
  /** Core has ended the session. Absent when the person signed out themselves. */
  sessionInvalid?: AuthSessionInvalidation;
}

export type Registration = RegisterCredentials;

/** An administrator is back from the second sign-in in the browser. */
export interface StepUpChange {
  signedIn: boolean;
  code?: string;
}

/** Of a request about the devices on which the account is signed in. */
export type SessionRequestAnswer = IpcAnswer & {
  /** This Core does not offer it yet. */
  unavailable?: boolean;
};

export type AdminAnswer<Payload = unknown> = IpcAnswer<Payload> & {
  /** What Core found wrong in the body, by place. */
  fields?: unknown[];
};

/** The payload of the usage at `/export.csv`. */
export interface UsageExport {
  csv: string;
  fileName: string;
}

type AdminCall = [method: string, path: string, body?: unknown];

/** About the models that a person adds from the catalog. To save one adds it, or changes what it is called. */
export type UserModelRequest =
  | { operation: 'search'; q?: string; limit?: number; cursor?: string }
  | { operation: 'list' }
  | { operation: 'availability' | 'remove'; modelId: string }
  | { operation: 'save'; modelId: string; displayLabel?: string; kind?: string };

/** Each subject has a table of its own paths, and Core reads the bodies. */
const adminCall = [orNull(oneOf(['GET', 'POST', 'PUT', 'PATCH', 'DELETE'])), orNull(text(4096)), recordOrNull] as const;

export const accountRequests = {
  'auth:login': refusedWith(
    invalidCredentialInput(),
    request<[username: string, password: string], SignInAnswer>()(loginName, loginPassword),
  ),
  'auth:register': refusedWith(
    invalidCredentialInput(),
    request<[registration: Registration], SignInAnswer>()(parsed(registerCredentialsInput)),
  ),
  'auth:requestSignupEmailCode': request<
    [email: string],
    IpcAnswer & { expiresAt?: string; resendAfterSeconds?: number }
  >()(orNull(text(320))),
  'auth:loginOptions': request<[], SignInOptions>()(),
  /** Who may open an account now, and what it takes; null when Core did not say. */
  'auth:betaPolicy': request<[], { policy: BetaPolicy | null }>()(),
  'auth:startOAuth': refusedWith(
    invalidCredentialInput(),
    request<[provider: string, inviteCode?: string | null], IpcAnswer>()(orNull(text(40)), optionalInviteCode),
  ),
  'auth:logout': request<[], { success: true }>()(),
  /** The payload is Core's, to be read with its `AccountSessionsAnswer`. */
  'auth:sessions': request<[], SessionRequestAnswer>()(),
  'auth:revokeSession': request<[sessionId: string], SessionRequestAnswer>()(orNull(text(200))),
  'auth:logoutAllSessions': request<[], SessionRequestAnswer>()(),
  'auth:getUser': request<[], SignedIn & { token: '' }>()(),
  'auth:getProfile': request<[], IpcAnswer & { profile?: AccountProfile }>()(),
  'auth:getServiceProfile': request<[], IpcAnswer & { profile?: unknown }>()(),
  'auth:getUserInsights': request<[], IpcAnswer & { insights?: UserInsights }>()(),
  'auth:updateUserInsightsTimezone': request<[timezone: string], IpcAnswer & { profile?: UserInsightsProfile }>()(
    orNull(text(200)),
  ),
  'auth:getAccountUserPool': request<[], IpcAnswer & { userPool?: Record<string, unknown> }>()(),
  'auth:getTokenUsage': request<[], IpcAnswer & { usage?: TokenUsageSummary }>()(),
  'auth:getAccountBilling': request<[], IpcAnswer & { accountBilling?: AccountBilling }>()(),
  'auth:getCreditPackages': request<[], IpcAnswer & { packages?: CreditPackage[] }>()(),
  'auth:purchaseCredits': refusedWith(
    invalidCredentialInput('Choose a package.'),
    request<[packageId?: string | null], PaymentAnswer>()(optionalPackageId),
  ),
  'auth:purchasePlan': request<
    [planId: string, interval: 'month' | 'year'],
    PaymentAnswer & { openedCheckout?: true }
  >()(orNull(text(200)), orNull(oneOf(['month', 'year']))),
  'auth:openBillingPortal': request<
    [flow?: 'manage' | 'subscription_update'],
    PaymentAnswer & { openedPortal?: true }
  >()(or(oneOf(['manage', 'subscription_update']), 'manage')),

  'veskllm:getInfo': rejectingRequest(request<[], ModelRouteInfo>()()),
  'veskllm:test': rejectingRequest(request<[], ModelRouteInfo>()()),
  'modelSelection:getOptions': rejectingRequest(request<[], ModelSelectionOptions>()()),
  'modelSelection:getAvailability': request<[limit?: number], IpcAnswer>()(numberOrNull),
  'modelSelection:reorderUserModels': refusedWith(
    refusal('model_id_invalid', 'Model ids are invalid.'),
    request<[modelIds: string[]], IpcAnswer>()(parsed(buildVeskBrellUserModelOrderBody)),
  ),
  /** The payload is Core's, to be read with the functions of `userModels`. */
  'modelSelection:userModels': refusedWith(
    refusal('user_model_request_invalid', 'Own model request is invalid.'),
    request<[request: UserModelRequest], IpcAnswer>()(parsed(userModelBffRequest)),
  ),
  'modelSelection:preference': refusedWith(
    refusal('model_preference_request_invalid', 'Model preference request is invalid.'),
    request<[request: unknown], IpcAnswer>()(parsed(modelRoutingPreferenceBffRequest)),
  ),

  'contentReports:request': request<[method: 'GET' | 'POST', body?: unknown], IpcAnswer>()(
    orNull(oneOf(['GET', 'POST'])),
    contentReportBody,
  ),

  'admin:betaRequest': request<AdminCall, AdminAnswer>()(...adminCall),
  'admin:usersRequest': request<AdminCall, AdminAnswer>()(...adminCall),
  'admin:modelsRequest': request<AdminCall, AdminAnswer>()(...adminCall),
  'admin:statusRequest': request<[path: string], AdminAnswer>()(orNull(text(4096))),
  'admin:moderationRequest': request<AdminCall, AdminAnswer>()(...adminCall),
  'admin:usageRequest': request<[path: string], AdminAnswer>()(orNull(text(4096))),
  'admin:authRequest': request<AdminCall, AdminAnswer>()(...adminCall),
  'admin:startSso': request<[provider: 'google' | 'microsoft' | 'apple'], AdminAnswer>()(orNull(text(40))),

  /**
   * One operation on where a session lives: the page names it, never a path. The table of these operations, which other
   * shells have too, reads its arguments.
   */
  'sessionPlacement:request': request<
    [operation: string, args?: Record<string, unknown>],
    { ok: boolean; status: number; data: unknown }
  >()(orNull(text(200)), unread),
};

export const accountEvents = {
  'admin:stepUpChanged': event((payload): StepUpChange => {
    const { signedIn, code } = isRecord(payload) ? payload : {};
    return { signedIn: signedIn === true, ...(typeof code === 'string' && { code }) };
  }),
};

const textOr = (value: unknown, otherwise: string) => (typeof value === 'string' ? value : otherwise);

/** The one plain object that an account is registered with. */
export function registerPayload(input: unknown): Registration {
  const { email, password, name, emailCode, inviteCode } = isRecord(input) ? input : {};
  const code = (value: unknown) => (typeof value === 'string' && value.trim()) || undefined;
  return shaped({
    email: textOr(email, ''),
    password: textOr(password, ''),
    name: typeof name === 'string' ? name : undefined,
    emailCode: code(emailCode),
    inviteCode: code(inviteCode),
  });
}

export const authGroup = (plain: PlainGroup<'auth', typeof accountRequests>) => ({
  ...plain,
  register: (registration: Registration) => plain.register(registerPayload(registration)),
});
