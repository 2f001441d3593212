import { CORE_REQUEST_BASES } from '../../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../../shared/core-requests/fetchJson.ts';
import { createRoutePort } from '../../shared/core-requests/routeBridge.ts';
import { withoutEvent } from '../../shared/window/requestRegistrar.ts';
import { createKernelMcpBridge, KERNEL_MCP_TIMEOUT_MS, type KernelMcpOptions } from './kernelMcp.ts';

export interface DesktopCatalogHub extends KernelMcpOptions {
  userToken(): string;
}

/** Core's catalog of connectors, skills and tools, as the window's pages reach it. */
export function openDesktopCatalog({ userToken, ...more }: DesktopCatalogHub) {
  const portOf = (timeoutMs: number) =>
    createRoutePort({ fetchJson, userToken, baseUrl: CORE_REQUEST_BASES.gateway, timeoutMs });
  return {
    handlers: withoutEvent({ 'kernelMcp:request': createKernelMcpBridge(portOf(KERNEL_MCP_TIMEOUT_MS), more) }),
  };
}
