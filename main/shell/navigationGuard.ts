import { loopbackLinkTarget } from '../../core-contracts/runner/runs/linkTarget.ts';

/** `show beside`: the page keeps a place for what a program on this computer serves. */
export type NavigationVerdict = 'stay inside' | 'open in browser' | 'show beside' | 'refuse';

/** A mail goes to the program that writes mails, by the same way. */
const OPENED_OUTSIDE: ReadonlySet<string> = new Set(['https:', 'mailto:']);

/** Where a link of the window's page leads. The window itself never shows anything but the application's own pages. */
export function navigationVerdict(address: string, isTrustedRendererUrl: (url: string) => boolean): NavigationVerdict {
  if (isTrustedRendererUrl(address)) return 'stay inside';
  if (loopbackLinkTarget(address)) return 'show beside';
  return URL.canParse(address) && OPENED_OUTSIDE.has(new URL(address).protocol) ? 'open in browser' : 'refuse';
}
