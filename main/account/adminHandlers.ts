import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import type { Account } from './openAccount.ts';

/** The admin console, and the reports that reach it. */
export function adminHandlers({ admin, contentReportsRequest }: Pick<Account, 'admin' | 'contentReportsRequest'>) {
  return {
    'contentReports:request': (_event, method, body) => contentReportsRequest(method, body),
    'admin:betaRequest': (_event, method, path, body) => admin.adminBetaRequest(method, path, body),
    'admin:usersRequest': (_event, method, path, body) => admin.adminUsersRequest(method, path, body),
    'admin:modelsRequest': (_event, method, path, body) => admin.adminModelsRequest(method, path, body),
    'admin:statusRequest': (_event, path) => admin.adminStatusRequest(path),
    'admin:moderationRequest': (_event, method, path, body) => admin.adminModerationRequest(method, path, body),
    'admin:usageRequest': (_event, path) => admin.adminUsageRequest(path),
    'admin:authRequest': (_event, method, path, body) => admin.adminAuthRequest(method, path, body),
    'admin:startSso': (_event, provider) => admin.adminStartSso(provider),
  } satisfies RequestHandlers<unknown>;
}
