/** The page of a project's rules writes no path of Core: it names what it wants, and here that becomes the one request. */
import { projectRulesRequest } from '../../core-adapter/projects/projectRulesContract.ts';
import type { IpcAnswer } from '../../window-contract/requests/request.ts';
import { type RoutePort, routeBridge } from '../shared/core-requests/routeBridge.ts';

export function createProjectRulesBridge(request: RoutePort): (operation: unknown) => Promise<IpcAnswer> {
  const bridge = routeBridge({ normalise: projectRulesRequest, request });
  return operation => bridge(operation, null);
}
