/** Which model answers, which ones can be chosen, and what the person prefers. Core decides all of it. */
import { modelRoutingRoute, parseVeskBrellModelRoutingResponse } from '../../../core-adapter/account/modelRouting.ts';
import type { ModelRoutingCall } from '../../../core-adapter/account/modelRoutingPreferences.ts';
import { parseVeskBrellModelSelectionOptionsResponse } from '../../../core-adapter/account/modelSelection.ts';
import { coreTargetOfUrl } from '../../../core-adapter/core-access/coreEndpoints.ts';
import { modelRoutes } from '../../../core-contracts/account/routes.ts';
import { coreErrorMessage } from '../../../shared/coreErrorBody.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { ModelRouteInfo, ModelSelectionOptions } from '../../../window-contract/requests/accountPages.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { durableRunError } from '../../shared/core-requests/chatRequests.ts';
import type { FetchJsonOptions, JsonAnswer } from '../../shared/core-requests/fetchJson.ts';
import { relayedAnswer } from '../../shared/core-requests/relayedAnswer.ts';
import type { ProductContextHolder } from '../session/productContext.ts';
import type { AccountSession } from '../session/session.ts';
import { createAccountCalls } from './accountCalls.ts';

const AVAILABILITIES = 200;
const NO_ROUTE = { available: false, status: 'unavailable', mode: 'cloud' } as const;

export interface ModelRequestsOptions {
  session: Pick<AccountSession, 'token' | 'holds'>;
  productContext: Pick<ProductContextHolder, 'currentProductContext' | 'refreshProductContext'>;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  bffBaseUrl: string;
}

export function createModelRequests(options: ModelRequestsOptions) {
  const { session, productContext, bffBaseUrl } = options;
  const ask = createAccountCalls(options);

  /** Rejects when Core cannot be asked, or says what nobody understands. */
  async function handleVeskLlmGetInfo(): Promise<ModelRouteInfo> {
    const token = session.token();
    if (token === '') {
      return { ...NO_ROUTE, requiresAuth: true, reason: 'Sign in to load the VeskBrell-managed model route.' };
    }
    const { ok, status, data } = await ask(bffBaseUrl + modelRoutes.current.path(), { token });
    if (!ok) {
      const reason = coreErrorMessage(data) ?? `VeskBrell model routing returned HTTP ${status}.`;
      return { ...NO_ROUTE, requiresAuth: status === 401, reason };
    }
    const routing = parseVeskBrellModelRoutingResponse(data);
    const general = modelRoutingRoute(routing, 'general');
    return {
      available: routing.routes.some(route => route.available),
      status: general?.available ? 'ready' : 'unavailable',
      mode: 'cloud',
      coreTarget: coreTargetOfUrl(bffBaseUrl),
      ...(general?.selectedModelId && { model: general.selectedModelId }),
      requiresAuth: false,
      runtimeName: 'VeskBrell',
      runtimeRoute: '/v2/model-routing/current',
      ...(!general?.available && { reason: 'VeskBrell has no available general Assistant route.' }),
    };
  }

  /** Rejects in place of a refusal: its answer has no room for one. */
  async function handleModelSelectionGetOptions(): Promise<ModelSelectionOptions> {
    const token = session.token();
    if (token === '') throw new Error('Sign in to load VeskBrell model options.');
    const context =
      productContext.currentProductContext() ?? (await productContext.refreshProductContext(token).catch(() => null));
    if (!context) throw new Error('VeskBrell ProductContext is unavailable.');
    const { ok, status, data } = await askForOptions(token);
    if (!ok) throw new Error(durableRunError(data, status));
    return parseVeskBrellModelSelectionOptionsResponse(data, context.contextId);
  }

  /** An older BFF refuses what it does not know of the query. */
  async function askForOptions(token: string): Promise<JsonAnswer> {
    const { options } = modelRoutes;
    const latest = await ask(bffBaseUrl + options.path({ catalog: 'v2', overrides: 'v1' }), { token });
    if (latest.status !== 400) return latest;
    const older = await ask(bffBaseUrl + options.path({ catalog: 'v2' }), { token });
    return older.status === 400 ? ask(bffBaseUrl + options.path(), { token }) : older;
  }

  async function handleModelSelectionGetAvailability(wanted?: unknown): Promise<IpcAnswer> {
    const token = session.token();
    if (token === '') return { success: false, status: 401, error: 'Sign in to load model availability.' };
    const limit = Math.trunc(Number(wanted));
    const path = modelRoutes.availability.path(limit >= 1 && limit <= AVAILABILITIES ? { limit } : {});
    return relayed(await ask(bffBaseUrl + path, { token }));
  }

  async function modelRoutingUserRequest({ method, path, body }: ModelRoutingCall): Promise<IpcAnswer> {
    const token = session.token();
    if (token === '') {
      return { success: false, status: 401, code: 'auth_required', error: 'Sign in to manage your models.' };
    }
    return relayed(await ask(bffBaseUrl + path, { token, method, body, timeoutMs: 15_000 }));
  }

  const reorderUserModels = (order: { modelIds: string[] }) =>
    modelRoutingUserRequest({ method: 'PUT', path: modelRoutes.userModelOrder.path(), body: order });

  return {
    handleVeskLlmGetInfo,
    handleModelSelectionGetOptions,
    handleModelSelectionGetAvailability,
    reorderUserModels,
    modelRoutingUserRequest,
  };
}

/** Here a refusal may also say in plain text what is wrong. */
function relayed(answer: JsonAnswer): IpcAnswer {
  const told = relayedAnswer(answer);
  const words = !answer.ok && isRecord(answer.data) ? own(answer.data, 'error') : null;
  return told.error === undefined && typeof words === 'string' ? { ...told, error: words } : told;
}
