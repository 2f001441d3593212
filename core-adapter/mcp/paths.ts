/** The paths on which pages ask Core about connectors. A value that breaks its form gives null: then nothing is asked. */
import {
  mcpClientRoutes as client,
  mcpConfigurationRoutes as configuration,
  mcpInstallRoutes as install,
  mcpRegistryRoutes as registry,
} from '../../core-contracts/mcp/kernelRoutes.ts';

const given = (values: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => (value ?? null) !== null));

export const kernelMcpPaths = Object.freeze({
  configs: () => configuration.configs.path(),
  createConfig: () => configuration.configs.path(),
  candidates: (nodeId: string) => configuration.candidates.pathOrNull({ nodeId }),
  importCommit: () => configuration.importCommit.path(),
  configCredential: (mcpEndpointId: string, mcpCoreCredentialRef: string) =>
    configuration.configCredential.pathOrNull({ mcpEndpointId, mcpCoreCredentialRef }),
  configEnabled: (mcpEndpointId: string) => configuration.configEnabled.pathOrNull({ mcpEndpointId }),
  config: (mcpEndpointId: string) => configuration.config.pathOrNull({ mcpEndpointId }),
  servers: (projectId: string | null = null) => client.servers.pathOrNull(given({ projectId })),
  trustCard: (mcpServerId: string) => client.trustCard.pathOrNull({ mcpServerId }),
  proposals: (state = 'pending') => client.proposals.pathOrNull({ state }),
  proposal: (mcpConfirmationId: string) => client.proposal.pathOrNull({ mcpConfirmationId }),
  approve: (mcpConfirmationId: string) => client.approve.pathOrNull({ mcpConfirmationId }),
  decline: (mcpConfirmationId: string) => client.decline.pathOrNull({ mcpConfirmationId }),
  grants: (includeRevoked = false) => client.grants.path(includeRevoked ? { includeRevoked: 1 } : {}),
  revoke: (mcpGrantId: string) => client.revoke.pathOrNull({ mcpGrantId }),
  prompts: (mcpServerId: string, projectId: string | null = null) =>
    client.prompts.pathOrNull({ mcpServerId, ...given({ projectId }) }),
  renderPrompt: (mcpServerId: string) => client.renderPrompt.pathOrNull({ mcpServerId }),
  logs: (mcpServerId: string, { projectId, limit }: { projectId?: string | null; limit?: number | null } = {}) =>
    client.logs.pathOrNull({ mcpServerId, ...given({ projectId, limit }) }),
});

export interface RegistryQuery {
  q?: string;
  kind?: string;
  transport?: string;
  sort?: string;
  cursor?: string | null;
}

export const kernelMcpRegistryPaths = Object.freeze({
  servers({ q = '', ...more }: RegistryQuery = {}) {
    const values = Object.entries({ q: q.trim(), ...more }).filter(([, value]) => (value ?? '') !== '');
    return registry.servers.pathOrNull(Object.fromEntries(values));
  },
  detail: (mcpRegistryName: string, mcpRegistryVersion: string) =>
    registry.detail.pathOrNull({ mcpRegistryName, mcpRegistryVersion }),
  status: () => registry.status.path(),
  sync: () => registry.sync.path(),
  plan: () => install.plan.path(),
  install: () => install.install.path(),
  uninstall: (mcpEndpointId: string) => install.uninstall.pathOrNull({ mcpEndpointId }),
  runtimeSettings: (mcpEndpointId: string) => install.runtimeSettings.pathOrNull({ mcpEndpointId }),
  installs: () => install.installs.path(),
  clientSupport: () => registry.clientSupport.path(),
});
