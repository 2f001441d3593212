import { CORE_REQUEST_BASES } from '../../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../../shared/core-requests/fetchJson.ts';
import { createRoutePort } from '../../shared/core-requests/routeBridge.ts';
import { withoutEvent } from '../../shared/window/requestRegistrar.ts';
import { createCapabilityCatalogBridge } from './capabilityCatalog.ts';
import { createKernelMcpBridge, KERNEL_MCP_TIMEOUT_MS, type KernelMcpOptions } from './kernelMcp.ts';
import {
  createAgentKernelToolPolicyBridge,
  createKernelSkillsBridge,
  createKernelToolCatalogBridge,
} from './skillsAndTools.ts';

const TIMEOUT_MS = 30_000;

export interface DesktopCatalogHub extends KernelMcpOptions {
  userToken(): string;
}

/** Core's catalog of connectors, skills and tools, as the window's pages reach it. */
export function openDesktopCatalog({ userToken, ...more }: DesktopCatalogHub) {
  const portOf = (timeoutMs: number) =>
    createRoutePort({ fetchJson, userToken, baseUrl: CORE_REQUEST_BASES.gateway, timeoutMs });
  const port = portOf(TIMEOUT_MS);
  return {
    handlers: withoutEvent({
      'kernelMcp:request': createKernelMcpBridge(portOf(KERNEL_MCP_TIMEOUT_MS), more),
      'kernelSkills:request': createKernelSkillsBridge(port),
      'kernelToolCatalog:request': createKernelToolCatalogBridge(port),
      'capabilityCatalog:request': createCapabilityCatalogBridge(port, { coreBaseUrl: CORE_REQUEST_BASES.gateway }),
      'agentKernelToolPolicy:request': createAgentKernelToolPolicyBridge(port),
    }),
  };
}
