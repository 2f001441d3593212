/**
 * Where content of a conversation comes from, as Core registers it.
 * `CONTENT_PROVENANCE_KINDS`, `CONTENT_PROVENANCE_TRANSFORMS` and `CONTENT_PROVENANCE_RESOLUTIONS` are assumed.
 */

export const CONTENT_PROVENANCE_KINDS = ['model', 'tool', 'deterministic', 'system_template', 'user'] as const;
export const CONTENT_PROVENANCE_TRANSFORMS = [
  'extract',
  'format',
  'merge',
  'normalize',
  'redact',
  'summarize',
  'translate',
  'truncate',
] as const;
export const CONTENT_PROVENANCE_RESOLUTIONS = ['exact', 'derived', 'fallback', 'unresolved'] as const;
export const CONTENT_PROVENANCE_FALLBACK_ORIGINS = ['model', 'system_default'] as const;
/** What part of an entry a provenance is about. */
export const CONTENT_PROVENANCE_PARTS = ['content', 'structure', 'fallbackText', 'planStep', 'commentary'] as const;

export const CONTENT_PROVENANCE_LIMITS = {
  segments: 256,
  inputs: 32,
  transforms: 16,
  snapshot: 512,
  contentChars: 2_000_000,
} as const;

const name = '[a-z0-9]+(?:-[a-z0-9]+)*';
export const SKILL_NAME = new RegExp(`^${name}$`);
export const SKILL_NAME_MAX = 64;
const mcpName = '[A-Za-z0-9_.-]{1,128}';
/** The skill, or the tool of an MCP server, that gave the content, each pinned by its digest. */
export const CONTENT_SOURCE_REF = new RegExp(
  `^(?:skill:(?<name>${name})|mcp:(?<serverId>${mcpName})/(?<tool>${mcpName}))@(?<digest>[0-9a-f]{64})$`,
);
