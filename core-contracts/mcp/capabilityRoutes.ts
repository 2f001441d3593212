/** Core's catalog of what the assistant can do, and the switches of its agent kernel. */
import { routes } from '../routes.ts';

/** Queries have rules of their own: `main/mcp/catalog/capabilityCatalog.ts` makes them anew. */
const any = /^[^\0]{0,2048}$/;

export const capabilityCatalogRoutes = routes('gateway', {
  skills: {
    methods: ['GET'],
    path: '/v1/capability-catalog/skills',
    query: { q: any, category: any, cursor: any, featured: any, view: any, limit: any },
  },
  skill: { methods: ['GET'], path: '/v1/capability-catalog/skills/:capabilityId' },
  skillPolicy: { methods: ['PUT'], path: '/v1/capability-catalog/skills/:capabilityId/policy' },
  endpoints: { methods: ['GET', 'POST'], path: '/v1/capability-catalog/mcp/endpoints' },
  endpoint: {
    methods: ['GET', 'PATCH', 'DELETE'],
    path: '/v1/capability-catalog/mcp/endpoints/:mcpEndpointId',
  },
  endpointCredential: {
    methods: ['PUT', 'DELETE'],
    path: '/v1/capability-catalog/mcp/endpoints/:mcpEndpointId/credential',
  },
  endpointAction: {
    methods: ['POST'],
    path: '/v1/capability-catalog/mcp/endpoints/:mcpEndpointId/:mcpEndpointAction',
  },
  callTool: { methods: ['POST'], path: '/v1/capability-catalog/mcp/endpoints/:mcpEndpointId/tools/call' },
  receipts: {
    methods: ['GET'],
    path: '/v1/capability-catalog/mcp/endpoints/:mcpEndpointId/receipts',
    query: { limit: any },
  },
  fileConvertCapabilities: {
    methods: ['GET'],
    path: '/v1/capability-catalog/file-convert/capabilities',
    query: { attachmentId: any, from: any },
  },
  fileEngines: { methods: ['GET'], path: '/v1/capability-catalog/file-engines' },
  fileEngineInstall: { methods: ['POST'], path: '/v1/capability-catalog/file-engines/:fileEnginePack/install' },
  fileEngine: { methods: ['DELETE'], path: '/v1/capability-catalog/file-engines/:fileEnginePack' },
  toolDocs: { methods: ['GET'], path: '/v1/capability-catalog/tool-docs' },
  toolDoc: { methods: ['GET'], path: '/v1/capability-catalog/tool-docs/:toolDocName' },
  userTools: { methods: ['GET', 'POST'], path: '/v1/capability-catalog/user-tools' },
  userTool: { methods: ['PATCH', 'DELETE'], path: '/v1/capability-catalog/user-tools/:userToolId' },
});

/** Tools with which the assistant works on by itself for long. Each is switched on by the person. */
export const LONG_TASK_TOOL_IDS = ['web.read_public', 'skill.run', 'mcp.call', 'device.request_action'] as const;
export type LongTaskToolId = (typeof LONG_TASK_TOOL_IDS)[number];
export const isLongTaskToolId = (value: unknown): value is LongTaskToolId =>
  LONG_TASK_TOOL_IDS.some(id => id === value);

export const agentKernelDirectoryRoutes = routes('gateway', {
  directory: { methods: ['GET'], path: '/v1/agent-kernel/directory' },
  tool: { methods: ['PUT'], path: '/v1/agent-kernel/directory/tools/:longTaskToolId' },
});

/** Skills, tools and connectors of the current context on shelves. */
export const toolStoreRoutes = routes('gateway', {
  list: { methods: ['GET'], path: '/v1/tool-store', query: { view: any, q: any, shelf: any, type: any } },
  health: { methods: ['GET'], path: '/v1/tool-store/health' },
});
