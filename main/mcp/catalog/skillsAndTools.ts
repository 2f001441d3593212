/** The bridges by which pages reach Core's skills, the tools of a conversation, and the switches of long tasks. */
import { agentKernelDirectoryRoutes, type LongTaskToolId } from '../../../core-contracts/mcp/capabilityRoutes.ts';
import { kernelSkillBodies, kernelSkillRoutes, kernelToolRoutes } from '../../../core-contracts/mcp/skillRoutes.ts';
import { exact, isRecord } from '../../../shared/reading/read.ts';
import { bool } from '../../../shared/reading/values.ts';
import { type RoutedRequest, type RoutePort, routeBridge } from '../../shared/core-requests/routeBridge.ts';
import { methodOf, requestsOf } from '../../shared/core-requests/routeTable.ts';

export const normalizeKernelSkillsRequest = requestsOf({
  area: 'kernel_skills',
  routes: Object.values(kernelSkillRoutes),
  bodies: kernelSkillBodies,
  isPlain: true,
});
export const createKernelSkillsBridge = (request: RoutePort) =>
  routeBridge({ normalise: normalizeKernelSkillsRequest, request });

export function kernelToolCatalogPath(conversationId: unknown): string {
  const path = kernelToolRoutes.catalog.pathOrNull({ conversationId });
  if (path === null || typeof conversationId !== 'string') throw new Error('kernel_tool_catalog_conversation_invalid');
  return path;
}
export function createKernelToolCatalogBridge(request: RoutePort) {
  const normalise = (conversationId: unknown) => ({ method: 'GET', path: kernelToolCatalogPath(conversationId) });
  const ask = routeBridge({ normalise, request });
  return (conversationId: unknown) => ask(conversationId, {});
}

const policy = exact({ enabled: bool });

/** Only a tool for long tasks can be switched this way. */
export function normalizeAgentKernelToolPolicyRequest(
  asked: unknown,
  init: unknown,
): RoutedRequest & { toolId?: LongTaskToolId } {
  const refuse = (reason: string): never => {
    throw new Error(`agent_kernel_tool_policy_${reason}`);
  };
  const { directory, tool } = agentKernelDirectoryRoutes;
  const method = methodOf(init);
  const { body } = isRecord(init) ? init : {};
  if (method === 'GET') {
    if (asked !== directory.path()) return refuse('path_not_allowed');
    return (body ?? null) === null ? { method, path: directory.path() } : refuse('body_invalid');
  }
  if (method !== 'PUT') return refuse('method_not_allowed');
  const values = typeof asked === 'string' && !asked.includes('%') ? tool.read(asked) : null;
  if (!values || /\?/.test(String(asked))) return refuse('path_not_allowed');
  const toolId = values.longTaskToolId as LongTaskToolId;
  return { method, path: tool.path({ longTaskToolId: toolId }), toolId, body: policy(body) ?? refuse('body_invalid') };
}
export const createAgentKernelToolPolicyBridge = (request: RoutePort) =>
  routeBridge({ normalise: normalizeAgentKernelToolPolicyRequest, request });
