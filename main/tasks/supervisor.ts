/** What pages ask of the supervisor of a conversation, such as to take words into an answer that is being worked on. */
import { normalizeOrchestratorRequest } from '../../core-adapter/tasks/orchestratorRoutes.ts';
import { type RoutePort, routeBridge } from '../shared/core-requests/routeBridge.ts';

export function createSupervisorBridge(request: RoutePort) {
  const adding = new Map<Promise<unknown>, string>();

  /** A page that was loaded anew must find what the one before it was just adding: otherwise it would be sent twice. */
  const inTurn: RoutePort = async (method, path, ...body) => {
    if (method === 'GET') {
      // The path at which words are added is the beginning of the one that lists them.
      const before = [...adding].flatMap(([answer, to]) => (path.startsWith(to) ? answer : []));
      await Promise.allSettled(before);
      return request(method, path);
    }
    const answer = request(method, path, ...body);
    adding.set(answer, path);
    try {
      return await answer;
    } finally {
      adding.delete(answer);
    }
  };

  return routeBridge({ normalise: normalizeOrchestratorRequest, request: inTurn });
}
