import type { ReactNode } from 'react';
import { linkAddress } from './addresses.ts';

/** Opens in the browser. An address that may not be opened stands there to be read. */
export function Link({ href, children }: { href: string; children: ReactNode }) {
  const address = linkAddress(href);
  if (address) {
    return (
      <a href={address} title={address} target="_blank" rel="noreferrer">
        {children}
      </a>
    );
  }
  // While a link is being written its address is still empty.
  return (
    <span title={href || undefined}>
      {children}
      {href && !isSaidBy(children, href) && ` (${href})`}
    </span>
  );
}

/** Such as an address without how it begins, or the name of a file. */
const isSaidBy = (children: ReactNode, href: string) =>
  [children].flat().every(child => typeof child === 'string') && href.endsWith([children].flat().join(''));
