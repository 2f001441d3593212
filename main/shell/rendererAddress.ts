/** The window's own pages are always served under this address. */
const RENDERER_ORIGIN = 'app://renderer';
export const RENDERER_INDEX_URL = `${RENDERER_ORIGIN}/index.html`;

/** The development server named by the environment: a loopback `http` origin, and only in an unpackaged build. */
export function devRendererOrigin(env: NodeJS.ProcessEnv, isPackaged: boolean): string | null {
  const value = env['VESKBRELL_DEV_RENDERER_URL'];
  if (isPackaged || !value || !URL.canParse(value)) return null;
  const { protocol, hostname, origin } = new URL(value);
  const isLoopback = ['localhost', '127.0.0.1', '[::1]'].includes(hostname);
  return protocol === 'http:' && isLoopback ? origin : null;
}

/** Whether an address is the application's own page. */
export function rendererUrlTrust(devOrigin: string | null): (url: string) => boolean {
  return address => {
    if (!URL.canParse(address)) return false;
    const url = new URL(address);
    if (url.username || url.password) return false;
    // The origin of a private scheme is always "null": scheme and host tell.
    return (url.protocol === 'app:' && url.host === 'renderer') || (devOrigin !== null && url.origin === devOrigin);
  };
}
