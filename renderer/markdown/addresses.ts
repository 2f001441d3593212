import { withoutReferences } from './entities.ts';

/** Where a link of a message may lead: to a page of the web or of this computer, or to a new mail. Null for any other address. */
export function linkAddress(href: string): string | null {
  const address = URL.parse(withoutReferences(href).trim());
  if (address?.protocol === 'mailto:') return mail(address);
  const isWeb = address && /^https?:$/.test(address.protocol) && !address.username && !address.password;
  return isWeb ? address.href : null;
}

/** With its subject and its words. A hidden copy or a file of this computer is nobody's to add. */
function mail({ pathname, searchParams }: URL): string | null {
  // Decoded once too often, a `?` or a line break in the name would add what is left out here.
  if (/%(?:[01]|3f|25)/i.test(pathname)) return null;
  const given = ['subject', 'body'].flatMap(key => {
    const value = searchParams.get(key);
    return value ? [`${key}=${encodeURIComponent(value)}`] : [];
  });
  return `mailto:${pathname}${given.length > 0 ? `?${given.join('&')}` : ''}`;
}
