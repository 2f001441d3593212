import type { ProjectRulesRequest } from '../../core-adapter/projects/projectRulesContract.ts';
import type { IpcAnswer, Refusal } from '../../window-contract/requests/request.ts';
import { type RoutePort, routeBridge } from '../shared/core-requests/routeBridge.ts';

/** The page of a project's rules writes no path of Core: what it asked for has become the one request when it comes here. */
export const createProjectRulesBridge =
  (request: RoutePort) =>
  async (asked: ProjectRulesRequest | Refusal): Promise<IpcAnswer> =>
    'success' in asked ? asked : routeBridge({ normalise: () => asked, request })(null, null);
