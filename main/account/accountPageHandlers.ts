import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { Account } from './openAccount.ts';
import type { Heartbeat } from './pages/accountRequests.ts';

/** The pages about the account: who it is, what it used, what it pays, and which models serve it. */
export function accountPageHandlers(
  { accountRequests, tokenUsage, billingRequests, modelRequests }: Account,
  { heartbeatDesktopDevice }: { heartbeatDesktopDevice: Heartbeat },
) {
  return {
    'auth:getUser': () => accountRequests.handleAuthGetUser(heartbeatDesktopDevice),
    'auth:getProfile': () => accountRequests.handleAuthGetProfile(heartbeatDesktopDevice),
    'auth:getServiceProfile': () => accountRequests.handleAuthGetServiceProfile(),
    'auth:getUserInsights': () => accountRequests.handleAuthGetUserInsights(),
    'auth:updateUserInsightsTimezone': (_event, timezone) =>
      accountRequests.handleAuthUpdateUserInsightsTimezone(timezone),
    'auth:getAccountUserPool': () => accountRequests.handleAuthGetAccountUserPool(),
    'auth:getTokenUsage': () => tokenUsage(),

    'auth:getAccountBilling': () => billingRequests.handleAuthGetAccountBilling(),
    'auth:getCreditPackages': () => billingRequests.handleAuthGetCreditPackages(),
    'auth:purchaseCredits': (_event, packageId) => billingRequests.handleAuthPurchaseCredits(packageId),
    'auth:purchasePlan': (_event, planId, interval) => billingRequests.handleAuthPurchasePlan(planId, interval),
    'auth:openBillingPortal': (_event, flow) => billingRequests.handleAuthOpenBillingPortal(flow),

    'veskllm:getInfo': () => modelRequests.handleVeskLlmGetInfo(),
    'veskllm:test': () => modelRequests.handleVeskLlmGetInfo(),
    'modelSelection:getOptions': () => modelRequests.handleModelSelectionGetOptions(),
    'modelSelection:getAvailability': (_event, limit) => modelRequests.handleModelSelectionGetAvailability(limit),
    'modelSelection:reorderUserModels': (_event, modelIds) => modelRequests.reorderUserModels(modelIds),
    'modelSelection:userModels': (_event, request) => modelRequests.modelRoutingUserRequest(request),
    'modelSelection:preference': (_event, request) => modelRequests.modelRoutingUserRequest(request),
  } satisfies RequestHandlers<unknown>;
}
