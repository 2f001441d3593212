/**
 * Runs in the page's own world, before its scripts. Chromium drops a frame, a script or a fetch of a scheme that it does not
 * know without a word, so each goes to the address that the stand-in answers. Pictures and media need no help.
 */
export function privateAddresses(schemes: string[], topLevel: string) {
  // Sites of others know none of them, and need not see what follows.
  if (!schemes.some(scheme => location.hostname.endsWith(`.${scheme}${topLevel}`))) return;
  const known = new RegExp(`^(${schemes.join('|')})://([^/?#]*)`, 'i');
  const reached = (address: unknown) =>
    String(address).replace(known, (_, scheme: string, host: string) => `https://${host}.${scheme}${topLevel}`);

  const addresses: [{ new (): Element; prototype: Element }, string][] = [
    [HTMLIFrameElement, 'src'],
    [HTMLScriptElement, 'src'],
    [HTMLLinkElement, 'href'],
  ];
  for (const [{ prototype }, name] of addresses) {
    const own = Object.getOwnPropertyDescriptor(prototype, name)!;
    const set = function (this: Element, address: unknown) {
      own.set!.call(this, reached(address));
    };
    Object.defineProperty(prototype, name, { ...own, set });
  }
  const { setAttribute } = Element.prototype;
  Element.prototype.setAttribute = function (name, value) {
    const isAddress = addresses.some(([kind, one]) => one === name.toLowerCase() && this instanceof kind);
    setAttribute.call(this, name, isAddress ? reached(value) : value);
  };
  const { fetch } = globalThis;
  globalThis.fetch = (input, init) =>
    fetch(typeof input === 'string' || input instanceof URL ? reached(input) : input, init);
}
