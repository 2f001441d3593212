/** The client for sign-ins to connectors. Few have a use for it, so it is a file of its own, loaded when somebody has. */
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';

export type McpOAuthLibrary = typeof import('./oauth/library.ts');

const MCP_OAUTH_FILE = join('mcp-oauth', 'mcpOAuth.cjs');

const besideTheMainCode = () =>
  import.meta.filename.endsWith('.ts')
    ? join(import.meta.dirname, 'oauth', 'library.ts')
    : join(import.meta.dirname, '..', MCP_OAUTH_FILE);

/** Null when it is missing or not whole: then nobody can sign in, and all else works. */
export function loadMcpOAuthDesktopLibrary(file = besideTheMainCode()): McpOAuthLibrary | null {
  try {
    if (!existsSync(file)) return null;
    const loaded = createRequire(import.meta.url)(file) as Partial<McpOAuthLibrary>;
    const { createMcpOAuthDeviceClient, createMcpOAuthDesktopHost } = loaded;
    return createMcpOAuthDeviceClient && createMcpOAuthDesktopHost
      ? { createMcpOAuthDeviceClient, createMcpOAuthDesktopHost }
      : null;
  } catch {
    return null;
  }
}
