import { browser } from '../chromium/running.ts';

let own: Promise<string> | undefined;
let known = 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/156.0.0.0 Safari/537.36';

/** Nothing in it tells that no window is drawn. */
export function userAgent(): Promise<string> {
  own ??= browser()
    .send('Browser.getVersion')
    .then(version => (known = version.userAgent.replace('Headless', '')));
  return own;
}

/** At once. Until the browser has answered it is that of a browser like it. */
export function defaultUserAgent(): string {
  userAgent().catch(() => {});
  return known;
}
