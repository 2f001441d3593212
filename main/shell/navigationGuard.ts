export type NavigationVerdict = 'stay inside' | 'open in browser' | 'refuse';

/** Where a link of the window's page leads. The window itself never shows anything but the application's own pages. */
export function navigationVerdict(address: string, isTrustedRendererUrl: (url: string) => boolean): NavigationVerdict {
  if (isTrustedRendererUrl(address)) return 'stay inside';
  return URL.canParse(address) && new URL(address).protocol === 'https:' ? 'open in browser' : 'refuse';
}
