/** Names of what a sign-in to a connector left behind: the item of this computer's keychain, or the value that Core keeps. */
const ISSUER_AND_NUMBER = String.raw`[0-9a-f]{8}\.[1-9]\d{0,3}`;
const SERVER = '[A-Za-z0-9_.-]{1,128}';
const MAX_LENGTH = 210;

/** Its first group is the server's id, which may itself hold ".oauth.": the last one counts. */
export const MCP_OAUTH_CREDENTIAL_REF = new RegExp(`^cred:keychain:mcp\\.(${SERVER})\\.oauth\\.${ISSUER_AND_NUMBER}$`);
/** How this application is known to one issuer, for all servers behind it. */
export const MCP_OAUTH_CLIENT_REF = /^cred:keychain:mcp\.oauth-client\.[0-9a-f]{8}$/;
/** A long value lies in several items, which are named after their entry. */
const PART_OF_ENTRY = /:[ab]\.\d{1,2}$/;

const PARTS = /\.([0-9a-f]{8})\.([1-9]\d{0,3})$/;
const BEGINNINGS = [
  { site: 'core', begin: 'cred:core:oauth.', between: '' }, // assumed: the rest of its layout
  { site: 'keychain', begin: 'cred:keychain:mcp.', between: '.oauth' },
] as const;

export interface KernelMcpOAuthRef {
  site: 'core' | 'keychain';
  serverId: string;
  /** Stands for the issuer. */
  iss8: string;
  /** Several accounts at one issuer are counted. */
  n: number;
}

export function parseKernelMcpOAuthRef(ref: unknown): KernelMcpOAuthRef | null {
  if (typeof ref !== 'string' || ref.length > MAX_LENGTH) return null;
  const [ending, iss8 = '', n] = PARTS.exec(ref) ?? [''];
  if (ending === '') return null;
  for (const { site, begin, between } of BEGINNINGS) {
    const before = ref.slice(0, -ending.length);
    if (!before.startsWith(begin) || !before.endsWith(between)) continue;
    const serverId = before.slice(begin.length, before.length - between.length);
    if (new RegExp(`^${SERVER}$`).test(serverId)) return { site, serverId, iss8, n: Number(n) };
  }
  return null;
}

export const isMcpOAuthKeychainName = (name: unknown): name is string =>
  typeof name === 'string' && (MCP_OAUTH_CREDENTIAL_REF.test(name) || MCP_OAUTH_CLIENT_REF.test(name));

/** Whether an item of the keychain belongs to a sign-in. It may hold a refresh token, which never leaves this process. */
export const isMcpOAuthKeychainItem = (reference: string): boolean =>
  isMcpOAuthKeychainName(reference.replace(PART_OF_ENTRY, ''));
