/** Where the browser comes back to on this computer. It listens only while a sign-in is pending; any page can call it. */
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { SIGN_IN_DEEP_LINK, SIGN_IN_LISTENER } from '../../../core-contracts/account/values.ts';
import { type Cancel, type Clock, systemClock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { describeUnknownError } from '../../shared/core-requests/desktopAuthIdentity.ts';
import { isChinese } from './desktopDeviceCodeLogin.ts';
import type { DesktopLoginStates } from './desktopLoginStates.ts';

const PATH = '/auth/callback';
const MIN_WAIT_MS = 1_000;
/** For the page that answers the last callback. */
const CLOSING_MS = 1_000;

export interface CallbackListenerOptions {
  loginStates: Pick<DesktopLoginStates, 'nextExpiry'>;
  /** Takes a callback in the form of the application's own link. */
  receive(callback: string): { success: boolean };
  locale(): string;
  address?: { host: string; port: number };
  log: Pick<Log, 'warn'>;
  clock?: Clock;
}

export type CallbackListener = ReturnType<typeof createCallbackListener>;

export function createCallbackListener(options: CallbackListenerOptions) {
  const { loginStates, receive, locale, address = SIGN_IN_LISTENER, log, clock = systemClock } = options;
  let listening: { server: Server; returnTo: Promise<string> } | null = null;
  let stopTimer: Cancel = () => {};

  /** Answers where the browser may come back to; rejects when nothing can listen there. */
  function startOAuthCallbackServer(): Promise<string> {
    if (listening) return listening.returnTo;
    // An import would load all of Node's own HTTP at each start, for the few that sign in by browser.
    const { createServer } = process.getBuiltinModule('node:http');
    const server = createServer((request, response) => {
      const url = URL.parse(request.url ?? '', 'http://listener');
      // Each connection carries one answer, so that none outlives the listener.
      response.setHeader('connection', 'close');
      if (request.method !== 'GET' || url?.pathname !== PATH) {
        response.writeHead(404).end();
        return;
      }
      const { success } = receive(SIGN_IN_DEEP_LINK + url.search);
      response.writeHead(success ? 200 : 400, PAGE_HEADERS).end(page(success, locale()));
    });
    const returnTo = new Promise<string>((resolve, reject) => {
      server.once('error', reject).listen(address.port, address.host, () => {
        const { port } = server.address() as AddressInfo;
        resolve(`http://${address.host}:${port}${PATH}`);
      });
    });
    const started = { server, returnTo };
    listening = started;
    returnTo.catch(() => {
      if (listening === started) listening = null;
    });
    return returnTo;
  }

  function stopOAuthCallbackServer(): void {
    stopTimer();
    if (!listening) return;
    const { server, returnTo } = listening;
    listening = null;
    const close = () => {
      server.close(error => {
        if (error) log.warn(`OAuth callback server close failed: ${describeUnknownError(error)}`);
      });
      clock.after(CLOSING_MS, () => server.closeAllConnections());
    };
    // One that has not begun to listen yet would begin after all.
    returnTo.then(close, () => {});
  }

  /** Closes when the last pending sign-in has come to its end, or expired. */
  function scheduleOAuthCallbackServerClose(): void {
    stopTimer();
    const expiry = loginStates.nextExpiry();
    if (expiry === null) stopOAuthCallbackServer();
    else stopTimer = clock.after(Math.max(MIN_WAIT_MS, expiry - clock.now() + 50), scheduleOAuthCallbackServerClose);
  }

  return { startOAuthCallbackServer, stopOAuthCallbackServer, scheduleOAuthCallbackServerClose };
}

const PAGE_HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'cache-control': 'no-store',
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
  // The address of this page holds the code.
  'referrer-policy': 'no-referrer',
};

/** Nothing of the request stands in it. */
function page(success: boolean, language: string): string {
  const zh = isChinese(language);
  const [title, text] = success
    ? zh
      ? ['请回到 VeskBrell', '应用正在完成登录。可以关闭这个页面。']
      : ['Back to VeskBrell', 'The app is completing your sign-in. You can close this page.']
    : zh
      ? ['登录没有完成', '请回到 VeskBrell 重新登录。']
      : ['The sign-in did not complete', 'Go back to VeskBrell and sign in again.'];
  return `<!doctype html>
<html lang="${zh ? 'zh' : 'en'}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>:root{color-scheme:light dark;font:16px/1.5 system-ui,sans-serif}body{max-width:28em;margin:20vh auto;padding:0 1em}</style>
<h1>${title}</h1>
<p>${text}</p>
</html>`;
}
