import { withoutReferences } from './entities.ts';

/** Where a link of a message may lead: to a page in the browser, or to a new mail. Null for any other address. */
export function linkAddress(href: string): string | null {
  const address = URL.parse(withoutReferences(href).trim());
  return address && (address.protocol === 'https:' || address.protocol === 'mailto:') ? address.href : null;
}
