/** What Core keeps of the MCP servers of an account. */
import { routes } from '../routes.ts';

export const mcpConfigRoutes = routes('gateway', {
  configs: { methods: ['GET'], path: '/v1/agent-kernel/mcp/configs' },
  /** A value for a server, which Core keeps encrypted. */
  credential: { methods: ['PUT'], path: '/v1/agent-kernel/mcp/configs/:mcpEndpointId/credentials/:mcpCredentialRef' },
});
