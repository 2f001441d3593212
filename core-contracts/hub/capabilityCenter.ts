/** What the Capability Center reads of Core's catalog, each path as it stands. */
export const CORE_CAPABILITY_CENTER_JSON_PATHS: ReadonlySet<string> = new Set([
  '/v1/capability-catalog/skills',
  '/v1/capability-catalog/mcp/endpoints',
  '/v1/capability-catalog/file-conversions',
  '/v1/capability-catalog/tools',
  '/v1/tool-store',
  '/v1/tool-store/health',
]); // assumed
