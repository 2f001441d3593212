/** The bridge by which a page manages connectors at Core. */
import { kernelMcpBodies } from '../../../core-contracts/mcp/kernelBodies.ts';
import {
  mcpClientRoutes,
  mcpConfigurationRoutes,
  mcpInstallRoutes,
  mcpOAuthRoutes,
  mcpRegistryRoutes,
} from '../../../core-contracts/mcp/kernelRoutes.ts';
import { type RoutePort, routeBridge } from '../../shared/core-requests/routeBridge.ts';
import { requestsOf } from '../../shared/core-requests/routeTable.ts';

export const KERNEL_MCP_TIMEOUT_MS = 45_000;

export const normalizeKernelMcpRequest = requestsOf({
  area: 'kernel_mcp',
  routes: [mcpConfigurationRoutes, mcpClientRoutes, mcpOAuthRoutes, mcpRegistryRoutes, mcpInstallRoutes].flatMap(
    table => Object.values(table),
  ),
  bodies: kernelMcpBodies,
});

export interface KernelMcpOptions {
  /** Knows where a person signs in for a server: the page never names an address. */
  oauthOpener?: { remember(payload: unknown): void; forget(flowId: string): void };
}

export const createKernelMcpBridge = (request: RoutePort, { oauthOpener }: KernelMcpOptions = {}) =>
  routeBridge({
    normalise: normalizeKernelMcpRequest,
    request,
    onSuccess({ method, path }, data) {
      if (method !== 'POST') return;
      if (path === mcpOAuthRoutes.start.path()) oauthOpener?.remember(data);
      const cancelled = mcpOAuthRoutes.cancelFlow.read(path);
      if (cancelled) oauthOpener?.forget(cancelled.mcpFlowId);
    },
  });
