/** Belongs to nobody. */
export const LINES_ARE_ASKED_AT = 'https://line.stand-in.test/';

/** Runs in each document and worker, before its scripts: the partition's filter is asked about each line that it opens. */
export function askedLines(at: string) {
  const { WebSocket: Real, XMLHttpRequest } = globalThis;
  globalThis.WebSocket = new Proxy(Real, {
    construct(target, [address, ...more], as) {
      const to = new URL(address, location.href).href.replace(/^http/, 'ws');
      const asked = new XMLHttpRequest();
      asked.open('GET', at + encodeURIComponent(to), false);
      try {
        asked.send();
      } catch {
        // Its own policy keeps the page from asking. The platform knows no such gap.
      }
      return Reflect.construct(target, [asked.status === 403 ? 'wss://refused.invalid' : address, ...more], as);
    },
  });
}
