/** Who is signed in, their profile, and a year of their work with the assistant. */
import {
  parseVeskBrellUserInsightsHydrateResponse,
  parseVeskBrellUserInsightsProfileResponse,
  parseVeskBrellUserInsightsTimezoneInput,
} from '../../../core-adapter/account/userInsights.ts';
import { type ProductContext, sameProductContextBinding } from '../../../core-adapter/core-access/productContext.ts';
import { EMPTY_PRODUCT_CONTEXT_FACTS } from '../../../core-adapter/core-access/productContextFacts.ts';
import { accountGatewayRoutes, accountRoutes } from '../../../core-contracts/account/routes.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { SignedIn } from '../../../window-contract/requests/account.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import { readOrLost } from '../../shared/platform/lostAnswers.ts';
import type { ProductContextHolder } from '../session/productContext.ts';
import type { AccountSession } from '../session/session.ts';
import { type AccountCall, createAccountCalls, hasSucceeded, refusalFor, refusalOf } from './accountCalls.ts';
import type { createAccountProfileReader } from './accountProfile.ts';

const INSIGHTS_TIMEOUT_MS = 15_000;

export interface AccountRequestsOptions
  extends Pick<ReturnType<typeof createAccountProfileReader>, 'fetchAccountProfile'> {
  session: AccountSession;
  productContext: ProductContextHolder;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  bffBaseUrl: string;
  coreBaseUrl: string;
}

/** Tells Core that this computer is on. It goes out once a minute at most, and never fails. */
export type Heartbeat = (token: string) => Promise<unknown>;

export function createAccountRequests(options: AccountRequestsOptions) {
  const { session, productContext, fetchAccountProfile, bffBaseUrl, coreBaseUrl } = options;
  const ask = createAccountCalls(options);

  /** The window asks this many times a minute: it answers from what is here, and waits for nobody. */
  function handleAuthGetUser(heartbeat: Heartbeat): SignedIn & { token: '' } {
    const token = session.token();
    const user = session.user();
    if (token !== '') {
      void heartbeat(token);
      productContext.announceProductContext();
      productContext.refreshProductContextInBackground(token);
      if (user) session.updateUser(token, user);
    }
    const context = productContext.currentProductContext();
    const productContextFacts = context ? productContext.productContextFacts() : EMPTY_PRODUCT_CONTEXT_FACTS;
    return { user, token: '', productContext: context, productContextFacts };
  }

  async function handleAuthGetProfile(heartbeat: Heartbeat) {
    const token = session.token();
    if (token === '') return refusalFor('Not signed in');
    await heartbeat(token);
    const profile = await fetchAccountProfile(token);
    if (!profile?.ok || !session.holds(token)) return refusalFor('Unable to load account profile');
    if (profile.user) session.updateUser(token, profile.user);
    return { success: true, profile };
  }

  /** What this Core offers, also to who is not signed in. */
  async function handleAuthGetServiceProfile() {
    const answer = await ask(bffBaseUrl + accountRoutes.serviceProfile.path(), { token: session.token() });
    const body = isRecord(answer.data) ? answer.data : {};
    if (!hasSucceeded(answer)) return refusalOf(answer, 'Unable to load VeskBrell service profile');
    return { success: true, profile: own(body, 'serviceProfile') ?? own(body, 'service_profile') ?? answer.data };
  }

  /** Asks under the context of this moment, and shows nothing that belongs to another one. */
  async function askInsights<T>(
    path: string,
    call: AccountCall & { stale: string },
    read: (data: unknown, context: ProductContext) => T,
    unavailable: string,
  ): Promise<T | Refusal> {
    const context = await productContext.refreshProductContext(call.token);
    const answer = await ask(coreBaseUrl + path, { ...call, timeoutMs: INSIGHTS_TIMEOUT_MS });
    if (!hasSucceeded(answer)) return refusalOf(answer, unavailable);
    const told = read(answer.data, context);
    return sameProductContextBinding(productContext.currentProductContext(), context) ? told : refusalFor(call.stale);
  }

  async function handleAuthGetUserInsights() {
    const token = session.token();
    if (token === '') return refusalFor('Sign in to view user insights.');
    return askInsights(
      accountGatewayRoutes.insights.path({ days: 365 }),
      { token, stale: 'User insights response is stale.' },
      (data, context) => ({ success: true, insights: parseVeskBrellUserInsightsHydrateResponse(data, context) }),
      'User insights unavailable.',
    );
  }

  async function handleAuthUpdateUserInsightsTimezone(wanted: unknown) {
    const token = session.token();
    if (token === '') return refusalFor('Sign in to update your timezone.');
    const timezone = parseVeskBrellUserInsightsTimezoneInput(wanted);
    return askInsights(
      accountGatewayRoutes.insightsTimezone.path(),
      { token, method: 'PATCH', body: { timezone }, stale: 'Timezone update response is stale.' },
      (data, context) => ({
        success: true,
        profile: readOrLost(() => parseVeskBrellUserInsightsProfileResponse(data, context)),
      }),
      'Timezone update failed.',
    );
  }

  /** The name under which the account keeps its things at Core. */
  async function handleAuthGetAccountUserPool() {
    const token = session.token();
    if (token === '') return refusalFor('Sign in to view account namespace.');
    const answer = await ask(bffBaseUrl + accountRoutes.userPool.path(), { token });
    if (!hasSucceeded(answer)) return refusalOf(answer, 'Account namespace unavailable.');
    const body = isRecord(answer.data) ? answer.data : {};
    const userPool = own(body, 'userPool') ?? own(body, 'user_pool') ?? body;
    return { success: true, userPool: isRecord(userPool) ? userPool : {} };
  }

  return {
    handleAuthGetUser,
    handleAuthGetProfile,
    handleAuthGetServiceProfile,
    handleAuthGetUserInsights,
    handleAuthUpdateUserInsightsTimezone,
    handleAuthGetAccountUserPool,
  };
}
