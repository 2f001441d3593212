/** What pages may ask Core's agent kernel about connectors. The pages' paths, the bridge's check and the local Core all come from here. */
import { DEVICE_NODE_ID } from '../device-node/values.ts';
import { routes } from '../routes.ts';
import {
  KERNEL_MCP_REGISTRY_KINDS,
  KERNEL_MCP_REGISTRY_LIMITS,
  KERNEL_MCP_REGISTRY_SORTS,
  MCP_PROPOSAL_STATES,
  MCP_WORD,
} from './values.ts';

const projectId = /^[A-Za-z0-9_.:-]{1,512}$/;
const oneOf = (words: readonly string[]) => new RegExp(`^(?:${words.join('|')})$`);
const { query, cursor } = KERNEL_MCP_REGISTRY_LIMITS;

/** Switched off together: `mcp_import_off`. */
export const mcpConfigurationRoutes = routes('gateway', {
  configs: { methods: ['GET', 'POST'], path: '/v1/agent-kernel/mcp/configs' },
  candidates: {
    methods: ['GET'],
    path: '/v1/agent-kernel/mcp/import/candidates',
    query: { nodeId: DEVICE_NODE_ID },
  },
  importCommit: { methods: ['POST'], path: '/v1/agent-kernel/mcp/import' },
  configCredential: {
    methods: ['PUT', 'DELETE'],
    path: '/v1/agent-kernel/mcp/configs/:mcpEndpointId/credentials/:mcpCoreCredentialRef',
  },
  configEnabled: { methods: ['PUT'], path: '/v1/agent-kernel/mcp/configs/:mcpEndpointId/enabled' },
  config: { methods: ['DELETE'], path: '/v1/agent-kernel/mcp/configs/:mcpEndpointId' },
});

/** `mcp_client_off` */
export const mcpClientRoutes = routes('gateway', {
  servers: { methods: ['GET'], path: '/v1/agent-kernel/mcp/servers', query: { projectId } },
  trustCard: { methods: ['POST'], path: '/v1/agent-kernel/mcp/servers/:mcpServerId/trust-card' },
  prompts: { methods: ['GET'], path: '/v1/agent-kernel/mcp/servers/:mcpServerId/prompts', query: { projectId } },
  renderPrompt: { methods: ['POST'], path: '/v1/agent-kernel/mcp/servers/:mcpServerId/prompts/render' },
  logs: {
    methods: ['GET'],
    path: '/v1/agent-kernel/mcp/servers/:mcpServerId/logs',
    query: { projectId, limit: /^(?:[1-9]\d?|1\d\d|200)$/ },
  },
  proposals: {
    methods: ['GET'],
    path: '/v1/agent-kernel/mcp/proposals',
    query: { state: oneOf(MCP_PROPOSAL_STATES) },
  },
  proposal: { methods: ['GET'], path: '/v1/agent-kernel/mcp/proposals/:mcpConfirmationId' },
  approve: { methods: ['POST'], path: '/v1/agent-kernel/mcp/proposals/:mcpConfirmationId/approve' },
  decline: { methods: ['POST'], path: '/v1/agent-kernel/mcp/proposals/:mcpConfirmationId/decline' },
  grants: { methods: ['GET'], path: '/v1/agent-kernel/mcp/grants', query: { includeRevoked: /^1$/ } },
  revoke: { methods: ['POST'], path: '/v1/agent-kernel/mcp/grants/:mcpGrantId/revoke' },
});

/** Sign-in of servers in the cloud, which Core does itself. */
export const mcpOAuthRoutes = routes('gateway', {
  start: { methods: ['POST'], path: '/v1/agent-kernel/mcp/oauth/start' },
  flow: { methods: ['GET'], path: '/v1/agent-kernel/mcp/oauth/flows/:mcpFlowId' },
  cancelFlow: { methods: ['POST'], path: '/v1/agent-kernel/mcp/oauth/flows/:mcpFlowId/cancel' },
  serverState: { methods: ['GET'], path: '/v1/agent-kernel/mcp/oauth/servers/:mcpServerId' },
  revokeCredential: { methods: ['POST'], path: '/v1/agent-kernel/mcp/oauth/credentials/:mcpCoreOAuthRef/revoke' },
  client: { methods: ['PUT'], path: '/v1/agent-kernel/mcp/oauth/clients' },
  deviceAuthorize: { methods: ['POST'], path: '/v1/agent-kernel/mcp/oauth/device-authorize' },
  deviceRequest: { methods: ['GET'], path: '/v1/agent-kernel/mcp/oauth/device-authorize/:mcpDeviceRequestId' },
});

/** `mcp_registry_off` */
export const mcpRegistryRoutes = routes('gateway', {
  servers: {
    methods: ['GET'],
    path: '/v1/agent-kernel/mcp/registry/servers',
    query: {
      q: new RegExp(`^[^\\u0000-\\u001f]{0,${query}}$`),
      kind: oneOf(KERNEL_MCP_REGISTRY_KINDS),
      transport: MCP_WORD,
      sort: oneOf(KERNEL_MCP_REGISTRY_SORTS),
      cursor: new RegExp(`^[A-Za-z0-9_.:=+/-]{1,${cursor}}$`),
    },
  },
  detail: {
    methods: ['GET'],
    path: '/v1/agent-kernel/mcp/registry/servers/:mcpRegistryName/versions/:mcpRegistryVersion',
  },
  status: { methods: ['GET'], path: '/v1/agent-kernel/mcp/registry/status' },
  sync: { methods: ['POST'], path: '/v1/agent-kernel/mcp/registry/sync' },
  clientSupport: { methods: ['GET'], path: '/v1/agent-kernel/mcp/client-support' },
});

/** `mcp_install_off` */
export const mcpInstallRoutes = routes('gateway', {
  plan: { methods: ['POST'], path: '/v1/agent-kernel/mcp/install/plan' },
  install: { methods: ['POST'], path: '/v1/agent-kernel/mcp/install' },
  installs: { methods: ['GET'], path: '/v1/agent-kernel/mcp/installs' },
  uninstall: { methods: ['POST'], path: '/v1/agent-kernel/mcp/configs/:mcpEndpointId/uninstall' },
  runtimeSettings: { methods: ['PUT'], path: '/v1/agent-kernel/mcp/configs/:mcpEndpointId/runtime-settings' },
});
