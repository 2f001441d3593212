import { CORE_RENDERER_ORIGIN, PREVIEW_ZONE, SERVICE_DOMAIN } from '../../core-contracts/previews/origins.ts';

const LIBRARIES = 'vesk-ui-libs:';

/**
 * The content-security policy of the window's pages. `backendOrigins` are what pages may call by themselves: none in a
 * release, where they reach Core through the main process. `devReloadOrigin` is the development server.
 */
export function desktopRendererCsp(
  release: boolean,
  backendOrigins: readonly string[] = [],
  devReloadOrigin: string | null = null,
): string {
  const reload = devReloadOrigin ? [devReloadOrigin.replace(/^http/, 'ws')] : [];
  const frames = ['vesk-artifact:', `https://*.${PREVIEW_ZONE}`, CORE_RENDERER_ORIGIN, `https://*.${SERVICE_DOMAIN}`];
  // A developer's own Core serves its previews on this computer.
  if (!release) frames.push('http://localhost:*', 'http://127.0.0.1:*');
  const directives = {
    'default-src': ["'self'"],
    'script-src': ["'self'", LIBRARIES, ...(devReloadOrigin ? ["'unsafe-inline'"] : [])],
    'style-src': ["'self'", "'unsafe-inline'"],
    'img-src': ["'self'", 'data:', 'blob:'],
    'media-src': ["'none'"],
    'font-src': ["'self'", 'data:'],
    'connect-src': ["'self'", 'blob:', 'data:', ...backendOrigins, LIBRARIES, ...reload],
    'frame-src': ["'self'", 'blob:', ...frames],
    'worker-src': ["'self'", 'blob:'],
    'object-src': ["'none'"],
    'base-uri': ["'none'"],
    'frame-ancestors': ["'none'"],
    'form-action': ["'none'"],
  };
  return Object.entries(directives)
    .map(([name, sources]) => `${name} ${sources.join(' ')}`)
    .join('; ');
}

/** Response headers with this policy in place of any other. */
export function withPolicyHeader(
  headers: Readonly<Record<string, string[]>> | undefined,
  policy: string,
): Record<string, string[]> {
  const others = Object.entries(headers ?? {}).filter(
    ([name]) => !/^content-security-policy(-report-only)?$/i.test(name),
  );
  return { ...Object.fromEntries(others), 'Content-Security-Policy': [policy] };
}
