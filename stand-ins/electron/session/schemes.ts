/**
 * Chromium loads no page from a scheme that it does not know. So `app://renderer/index.html` is
 * `https://renderer.app.test/index.html` to the browser, and the application sees only the first of the two.
 */
export interface Privileges {
  standard: boolean;
  secure: boolean;
  supportFetchAPI: boolean;
  corsEnabled: boolean;
  stream: boolean;
}

const registered = new Map<string, Privileges>();
export const TOP_LEVEL = '.test';
/** A page that is laid into a window may not load files, so they have such an address too. */
const DISK = 'https://disk.file.test';

export function registerScheme(scheme: string, privileges: Electron.Privileges = {}) {
  if (!/^[a-z][a-z0-9+.-]*$/.test(scheme)) throw new TypeError(`Not a scheme: ${scheme}`);
  const { standard, secure, supportFetchAPI, corsEnabled, stream } = privileges;
  registered.set(scheme, {
    standard: standard ?? false,
    secure: secure ?? false,
    supportFetchAPI: supportFetchAPI ?? false,
    corsEnabled: corsEnabled ?? false,
    stream: stream ?? false,
  });
}

export const privilegesOf = (scheme: string) => registered.get(scheme);
export const privateSchemes = () => [...registered.keys()];
export const isPrivateScheme = (scheme: string) => registered.has(scheme);

const schemeOf = (address: string) => /^([a-z][a-z0-9+.-]*):/i.exec(address)?.[1]?.toLowerCase() ?? '';

/** The address by which the browser reaches what the application calls `address`. */
export function toBrowserAddress(address: string): string {
  const scheme = schemeOf(address);
  if (scheme === 'file') return address.replace(/^file:(\/\/[^/]*)?/i, DISK);
  if (!registered.has(scheme)) return address;
  return address.replace(/^[^:]*:(?:\/\/)?([^/?#]*)/, (_, host) => `https://${host}.${scheme}${TOP_LEVEL}`);
}

/** The address as the application knows it. */
export function toApplicationAddress(address: string): string {
  if (address.startsWith(DISK)) return `file://${address.slice(DISK.length)}`;
  const match = /^https:\/\/([^/?#:]*)\.([^/?#:.]+)\.test(?=[/?#]|$)/i.exec(address);
  if (!match?.[2] || !registered.has(match[2])) return address;
  return `${match[2]}://${match[1]}${address.slice(match[0].length)}`;
}

/** Names the browser's side of each private source beside it, wherever a policy allows one. */
export function toBrowserPolicy(policy: string): string {
  return policy.replace(/[^\s;,]+/g, source => {
    if (!registered.has(schemeOf(source))) return source;
    return `${source} ${toBrowserAddress(source.endsWith(':') ? `${source}//*` : source)}`;
  });
}
