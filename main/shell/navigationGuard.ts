import { plainAddress } from '../../core-contracts/runner/runs/previewFact.ts';

/** `as preferred`: the page knows whether the person wants links beside the chat or in the browser. */
export type NavigationVerdict = 'stay inside' | 'as preferred' | 'open outside' | 'refuse';

/** Where a link of the window's page leads. The window itself never shows anything but the application's own pages. */
export function navigationVerdict(address: string, isTrustedRendererUrl: (url: string) => boolean): NavigationVerdict {
  if (isTrustedRendererUrl(address)) return 'stay inside';
  const { protocol, username, password } = URL.parse(address) ?? {};
  // A mail goes to the program that writes mails.
  if (protocol === 'mailto:') return 'open outside';
  if (!/^https?:$/.test(protocol ?? '') || username || password) return 'refuse';
  // The page takes none that is longer than most, and a browser does.
  return plainAddress(address) ? 'as preferred' : 'open outside';
}
