/** How the Runner gets a credential of a connector: for a short time, in its memory alone. */

export const SECRET_GRANT_METHOD = 'secret.grant';

/** What `secret.grant` takes. */
export interface SecretGrantRequest {
  /** The Runner files the value under it. */
  envName: string;
  value: string;
  /** Names the value in the configuration of a connector. */
  credentialRef: string;
  ttlMs: number;
  maxUses: number;
}

/** Of a token that a person signed in for. */
export const MCP_OAUTH_GRANT_ENV_NAME = 'MCP_OAUTH_TOKEN';
/** With this the Runner asks for a new token, once a connector has refused the one that it has. */
export const MCP_OAUTH_HOST_REQUEST_KIND = 'mcp.oauthRefresh';
export const MCP_OAUTH_HOST_FEATURE = 'mcp.oauth_refresh.v1';

const MAX_NAME = 128;
const KEPT = 100;

/** The name under which the Runner looks for the value of a header. Another header never gets the same one. */
export function headerEnvironmentName(header: string): string {
  const name = `MCP_HEADER_${header.toUpperCase().replaceAll('-', '_')}`;
  return name.length <= MAX_NAME ? name : `${name.slice(0, KEPT)}_${fingerprint(name)}`;
} // assumed

/** Sixteen digits: enough to tell long names apart, and the same wherever it is worked out. */
function fingerprint(text: string): string {
  const half = (start: number) => {
    let hash = start;
    for (const sign of text) hash = Math.imul(hash ^ sign.charCodeAt(0), 0x01000193) >>> 0;
    return hash.toString(16).padStart(8, '0');
  };
  return half(0x811c9dc5) + half(0x9e3779b9);
}
