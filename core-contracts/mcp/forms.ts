/** How servers, their credentials and what these stand for are named, by Core, the Runner and this computer alike. */
import { either } from '../../shared/reading/read.ts';
import { id, like } from '../../shared/reading/values.ts';
import { DEVICE_NODE_ID } from '../device-node/values.ts';

export const mcpServerId = like(/^[A-Za-z0-9_.-]{1,128}$/);
export const mcpDeviceId = like(DEVICE_NODE_ID);
export const mcpEndpointId = id('mcp_runtime');
export const mcpOAuthFlowId = id('mcp_oauth_flow');

/** An item of this computer's keychain. */
export const keychainCredentialRef = like(/^cred:keychain:[A-Za-z0-9_.:-]{1,200}$/);
/** A value that Core keeps encrypted. */
export const coreCredentialRef = like(/^cred:core:[A-Za-z0-9_.:-]{1,200}$/);
export const credentialRef = either(keychainCredentialRef, coreCredentialRef);
/** What a reference stands for: one line. */
export const credentialValue = like(/^[^\0\r\n]{1,8192}$/);

export const environmentName = like(/^[A-Za-z_][A-Za-z0-9_]{0,127}$/);
export const headerName = like(/^[A-Za-z0-9-]{1,128}$/);

/** What a person or a program is asked to sign in for. */
export const MCP_OAUTH_START_REASONS = ['first', 'reauth', 'step_up', 'switch_account'] as const;
export type McpOAuthStartReason = (typeof MCP_OAUTH_START_REASONS)[number];

/** How long a person may take in the browser to sign in. */
export const MCP_OAUTH_FLOW_TTL_MS = 600_000;

/** Whether a host, as an address parser gives it, names this computer, a private network or the link it hangs on. */
export function mcpHostIsLocal(host: string): boolean {
  const name = host.replace(/^\[/, '').replace(/\]$/, '').toLowerCase();
  if (name === 'localhost' || /\.(?:localhost|local|internal|lan)$/.test(name)) return true;
  if (name.includes(':')) return name === '::1' || /^(?:fe[89ab]|f[cd])[0-9a-f]*:|^::ffff:127\./.test(name);
  const parts = name.split('.');
  if (parts.length !== 4 || !parts.every(part => /^\d{1,3}$/.test(part) && Number(part) <= 255)) return false;
  const [a, b] = parts.map(Number) as [number, number];
  return (
    [127, 10, 0].includes(a) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && b === 168) ||
    (a === 169 && b === 254) ||
    (a === 100 && b >= 64 && b <= 127)
  );
}
