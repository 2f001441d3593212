import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import type { EventOf, Session as ProtocolSession } from '../chromium/connection.ts';
import { netErrorOfReason } from '../session/netErrors.ts';
import { checkPermissions } from '../session/permissions.ts';
import { privilegesOf, toApplicationAddress, toBrowserAddress, toBrowserPolicy } from '../session/schemes.ts';
import { start } from '../session/settings.ts';
import { type RequestFacts, resourceTypeOf } from '../session/webRequest.ts';
import type { WebContents } from '../webContents.ts';
import type { WebFrameMain } from './frames.ts';
import { isFirstAddress } from './history.ts';
import { frameOwners, pages } from './pages.ts';
import { LINES_ARE_ASKED_AT } from './socketLines.ts';

type Paused = EventOf<'Fetch.requestPaused'>;
/** Without a frame it is a worker that several pages share. */
type Owner = { contents: WebContents; frame: WebFrameMain | null };
type Headers = Record<string, string | string[]>;

/** A longer message would end the browser. */
const LONGEST_ANSWER = 48 * 1024 * 1024;

const mediaTypes: Record<string, string> = {
  css: 'text/css',
  gif: 'image/gif',
  htm: 'text/html',
  html: 'text/html',
  jpeg: 'image/jpeg',
  jpg: 'image/jpeg',
  js: 'text/javascript',
  json: 'application/json',
  png: 'image/png',
  svg: 'image/svg+xml',
  txt: 'text/plain',
  webp: 'image/webp',
  woff2: 'font/woff2',
};

/**
 * Every request of every page stops here first. The partition's listeners are asked, private schemes and files are
 * answered by this process, and all others go on.
 */
export function answerRequests(browser: ProtocolSession, isRefused: (frameId: string) => boolean): Promise<unknown> {
  const facts = new Map<string, RequestFacts>();
  let lastId = 0;

  async function answer(paused: Paused, owner: Owner) {
    const known = facts.get(paused.requestId);
    if (paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined) {
      facts.delete(paused.requestId);
      return known
        ? onResponse(browser, paused, owner, known)
        : browser.send('Fetch.continueRequest', { requestId: paused.requestId });
    }
    const request = factsOf(paused, owner, ++lastId);
    const { contents, frame } = owner;
    const isDocument = paused.resourceType === 'Document';
    if (
      isDocument &&
      frame &&
      contents.preventsNavigation(frame, request.url, paused.redirectedRequestId !== undefined)
    ) {
      return fail(browser, paused, 'Aborted');
    }
    if (request.resourceType === 'mainFrame') checkPermissions(contents, request.url).catch(() => {});
    const { webRequest, protocol } = contents.session;
    const { cancel, redirectURL } = await webRequest.beforeRequest.ask(request);
    if (cancel) return refuse(browser, paused, owner, 'BlockedByClient', request);
    if (redirectURL) {
      const location = [{ name: 'Location', value: toBrowserAddress(redirectURL) }];
      const { requestId } = paused;
      return browser.send('Fetch.fulfillRequest', { requestId, responseCode: 307, responseHeaders: location });
    }

    const before = paused.request.headers;
    const sent = await webRequest.beforeSendHeaders.ask({ ...request, requestHeaders: { ...before } });
    if (sent.cancel) return refuse(browser, paused, owner, 'BlockedByClient', request);
    const requestHeaders = sent.requestHeaders ? flat(sent.requestHeaders) : before;

    const scheme = request.url.slice(0, request.url.indexOf(':'));
    const privileges = privilegesOf(scheme);
    if (privileges || scheme === 'file') {
      const isFetch = request.resourceType === 'xhr';
      const handler = scheme === 'file' ? readFromDisk : protocol.handlerOf(scheme);
      if (!handler || (isFetch && !privileges?.supportFetchAPI)) {
        return refuse(browser, paused, owner, 'Failed', request);
      }
      const answered = await handler(requestOf(paused, request.url, requestHeaders));
      if (!answered) return refuse(browser, paused, owner, 'Failed', request);
      return onOwnAnswer(browser, paused, owner, request, answered);
    }
    // There is no network behind a proxy that nobody here could reach.
    if (contents.session.proxy) return refuse(browser, paused, owner, 'ConnectionFailed', request);
    const own = request.resourceType === 'mainFrame' && !paused.redirectedRequestId ? contents.takeRequest() : null;
    const site = start.secureSites.get(new URL(request.url).origin);
    if (site) {
      const asked = requestOf(paused, site + new URL(request.url).pathname + new URL(request.url).search, {
        ...requestHeaders,
        ...own?.headers,
      });
      const sentNow = own?.body ? new Request(asked, { method: 'POST', body: new Uint8Array(own.body) }) : asked;
      return onOwnAnswer(browser, paused, owner, request, await fetch(sentNow, { redirect: 'manual' }));
    }
    const interceptResponse =
      isDocument ||
      webRequest.completed.isHeard ||
      webRequest.errorOccurred.isHeard ||
      webRequest.headersReceived.concerns(request.url, request.resourceType);
    if (interceptResponse) facts.set(paused.requestId, request);
    const all = { ...requestHeaders, ...own?.headers };
    const headers = (own || sent.requestHeaders) && Object.entries(all).map(([name, value]) => ({ name, value }));
    return browser.send('Fetch.continueRequest', {
      requestId: paused.requestId,
      interceptResponse,
      ...(headers && { headers }),
      ...(own?.body && { method: 'POST', postData: own.body.toString('base64') }),
    });
  }

  const answered = new Set<string>();
  browser.on('Fetch.authRequired', ({ requestId, frameId, request, authChallenge }) => {
    const isFirst = !answered.has(requestId);
    answered.add(requestId);
    const contents = frameOwners.get(frameId)?.contents;
    const answer = (username?: string, password?: string) =>
      browser.tell('Fetch.continueWithAuth', {
        requestId,
        authChallengeResponse:
          username === undefined
            ? { response: 'CancelAuth' }
            : { response: 'ProvideCredentials', username, ...(password !== undefined && { password }) },
      });
    if (contents) contents.loginAsked(toApplicationAddress(request.url), isFirst, authChallenge, answer);
    else answer();
  });

  browser.on('Fetch.requestPaused', async paused => {
    const { requestId, frameId, request } = paused;
    if (isFirstAddress(request.url)) {
      const responseHeaders = [{ name: 'content-type', value: 'text/html' }];
      return browser.tell('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders });
    }
    const owner =
      frameOwners.get(frameId) ?? (await ownerOfWorker(browser, frameId)) ?? (await ownerOfNewFrame(frameId));
    if (isRefused(frameId)) return void fail(browser, paused, 'Aborted').catch(() => {});
    if (!owner) return browser.tell('Fetch.continueRequest', { requestId });
    if (request.url.startsWith(LINES_ARE_ASKED_AT)) return void answerLine(browser, paused, owner, ++lastId);
    // The browser looks for an icon of its own accord.
    const scheme = schemeOf(request.url);
    const isOwnIdea = scheme === 'file' ? new URL(request.url).pathname === '/favicon.ico' : privilegesOf(scheme);
    if (request.url.endsWith('/favicon.ico') && isOwnIdea) {
      return void fail(browser, paused, 'BlockedByClient').catch(() => {});
    }
    answer(paused, owner).catch(error => {
      if (!browser.ended && error?.name !== 'ProtocolError') console.error(`Request failed: ${request.url}`, error);
      fail(browser, paused, 'Failed').catch(() => {});
    });
  });
  return browser.send('Fetch.enable', { patterns: [{ urlPattern: '*' }], handleAuthRequests: true });
}

/** A request may overtake the news of its frame, and must not slip past the filters. */
async function ownerOfNewFrame(frameId: string): Promise<Owner | undefined> {
  for (let tries = 0; frameId && tries < 5; tries++) {
    await new Promise(resolve => setTimeout(resolve, 10));
    const owner = frameOwners.get(frameId);
    if (owner) return owner;
  }
  return undefined;
}

/** Such a worker is of the partition whose pages are of its site. The platform tells of it without a page. */
async function ownerOfWorker(browser: ProtocolSession, id: string): Promise<Owner | undefined> {
  const found = id && (await browser.send('Target.getTargetInfo', { targetId: id }).catch(() => null));
  if (!found || !/^(?:shared|service)_worker$/.test(found.targetInfo.type)) return undefined;
  const { origin } = new URL(toApplicationAddress(found.targetInfo.url));
  const contents = pages.all().find(page => frameOwners.of(page).some(frame => frame.origin === origin));
  return contents && { contents, frame: null };
}

/** The protocol passes by what a page opens as a line. So its script asks before it does. */
async function answerLine(browser: ProtocolSession, paused: Paused, owner: Owner, id: number) {
  const url = decodeURIComponent(paused.request.url.slice(LINES_ARE_ASKED_AT.length));
  const request: RequestFacts = { ...factsOf(paused, owner, id), url, resourceType: 'webSocket' };
  const { cancel } = await owner.contents.session.webRequest.beforeRequest.ask(request);
  if (cancel) failed(owner.contents, request, 'BlockedByClient');
  browser.tell('Fetch.fulfillRequest', {
    requestId: paused.requestId,
    responseCode: cancel ? 403 : 204,
    responseHeaders: [{ name: 'Access-Control-Allow-Origin', value: '*' }],
  });
}

const schemeOf = (browserUrl: string) => toApplicationAddress(browserUrl).split(':', 1)[0]!;

const fail = (browser: ProtocolSession, { requestId }: Paused, errorReason: Protocol.Network.ErrorReason) =>
  browser.send('Fetch.failRequest', { requestId, errorReason });

function refuse(
  browser: ProtocolSession,
  paused: Paused,
  { contents, frame }: Owner,
  reason: Protocol.Network.ErrorReason,
  request: RequestFacts,
) {
  failed(contents, request, reason);
  if (paused.resourceType === 'Document' && frame === contents.mainFrame) {
    contents.documentAnswered({ status: -1, statusText: '', error: netErrorOfReason(reason) });
  }
  return fail(browser, paused, reason);
}

function failed({ session }: WebContents, request: RequestFacts, reason: Protocol.Network.ErrorReason) {
  session.webRequest.errorOccurred.tell({
    ...request,
    fromCache: false,
    error: `net::${netErrorOfReason(reason).name}`,
  });
}

function completed(
  { session }: WebContents,
  request: RequestFacts,
  statusCode: number,
  statusLine: string,
  responseHeaders: Headers,
) {
  const headers = Object.fromEntries(Object.entries(responseHeaders).map(([name, values]) => [name, [values].flat()]));
  const details = { ...request, statusCode, statusLine, responseHeaders: headers, fromCache: false, error: 'net::OK' };
  session.webRequest.completed.tell(details);
}

function factsOf({ request, resourceType }: Paused, { contents, frame }: Owner, id: number): RequestFacts {
  const bytes = (request.postDataEntries ?? []).map(entry => Buffer.from(entry.bytes ?? '', 'base64'));
  return {
    id,
    url: toApplicationAddress(request.url) + (request.urlFragment ?? ''),
    method: request.method,
    resourceType: resourceTypeOf(resourceType, frame === contents.mainFrame),
    referrer: toApplicationAddress(request.headers.Referer ?? ''),
    timestamp: Date.now(),
    uploadData: bytes.map(part => ({ bytes: part })),
    ...(frame && { webContentsId: contents.id, webContents: contents, frame }),
  };
}

function requestOf({ request }: Paused, url: string, headers: Record<string, string>): Request {
  const body = Buffer.concat((request.postDataEntries ?? []).map(entry => Buffer.from(entry.bytes ?? '', 'base64')));
  const hasBody = request.method !== 'GET' && request.method !== 'HEAD' && body.length > 0;
  return new Request(url, { method: request.method, headers, ...(hasBody && { body }) });
}

/** Null where there is no such file. */
async function readFromDisk(request: Request): Promise<Response | null> {
  const path = fileURLToPath(request.url);
  const type = mediaTypes[path.slice(path.lastIndexOf('.') + 1).toLowerCase()] ?? 'application/octet-stream';
  const bytes = await readFile(path).catch(() => null);
  return bytes && new Response(bytes, { headers: { 'Content-Type': type } });
}

/** The headers as the partition's listener wants them, or null when it cancels. */
async function headersReceived(
  owner: Owner,
  request: RequestFacts,
  status: number,
  statusText: string,
  responseHeaders: Record<string, string[]>,
): Promise<Headers | null> {
  const { headersReceived } = owner.contents.session.webRequest;
  const statusLine = `HTTP/1.1 ${status} ${statusText}`.trimEnd();
  const answer = await headersReceived.ask({ ...request, statusCode: status, statusLine, responseHeaders });
  return answer.cancel ? null : (answer.responseHeaders ?? responseHeaders);
}

const PART = 1024 * 1024;

/**
 * The browser takes each answer whole. Of a long range, such as that of a film, it gets the beginning under headers that say
 * so, and asks for more as it plays.
 */
async function bodyOf(response: Response, headers: Record<string, string[]>): Promise<Uint8Array[]> {
  const [, start, end, size] = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(response.headers.get('content-range') ?? '') ?? [];
  const isLongRange = response.status === 206 && Number(end) - Number(start) >= PART;
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of response.body ?? []) {
    pieces.push(piece);
    length += piece.length;
    if (length > LONGEST_ANSWER) throw new Error('It is more than the stand-in can answer at once.');
    if (isLongRange && length >= PART) break;
  }
  if (!isLongRange) return pieces;
  headers['content-range'] = [`bytes ${start}-${Number(start) + length - 1}/${size}`];
  headers['content-length'] = [String(length)];
  return pieces;
}

/**
 * The browser's player fetches in parts only what comes by http. So the page of one names the browser's side of its sound or
 * film, and its policy allows that.
 */
function playerPage(body: readonly Uint8Array[]): Uint8Array[] {
  const page = Buffer.concat(body).toString('latin1');
  const named = page
    .replace(/(?<=<(?:audio|video) src=")[^"]+/g, toBrowserAddress)
    .replace(/(?<=<meta http-equiv="Content-Security-Policy" content=")[^"]+/g, toBrowserPolicy);
  return [Buffer.from(named, 'latin1')];
}

async function onOwnAnswer(
  browser: ProtocolSession,
  paused: Paused,
  owner: Owner,
  request: RequestFacts,
  response: Response,
) {
  const { status, statusText } = response;
  if (response.type === 'error') return refuse(browser, paused, owner, 'Failed', request);
  const own: Record<string, string[]> = {};
  for (const [name, value] of response.headers) own[name] = [...(own[name] ?? []), value];
  const isPlayer =
    request.resourceType === 'mainFrame' && /media-src [a-z-]+:;/.test(own['content-security-policy']?.[0] ?? '');
  const sent = await bodyOf(response, own);
  const body = isPlayer ? playerPage(sent) : sent;
  const headers = await headersReceived(owner, request, status, statusText, own);
  if (!headers) return refuse(browser, paused, owner, 'BlockedByClient', request);
  completed(owner.contents, request, status, statusText, headers);
  if (request.resourceType === 'mainFrame') owner.contents.documentAnswered({ status, statusText });
  if (staysEmpty(paused, owner, headers)) return showNothing(browser, paused);
  const answer = {
    requestId: paused.requestId,
    responseCode: status,
    ...(statusText && { responsePhrase: statusText }),
    responseHeaders: listed(headers),
  };
  return browser.sendBody('Fetch.fulfillRequest', answer, body);
}

async function onResponse(browser: ProtocolSession, paused: Paused, owner: Owner, request: RequestFacts) {
  const {
    requestId,
    responseStatusCode: status = 0,
    responseStatusText: statusText = '',
    responseErrorReason,
  } = paused;
  const isMain = request.resourceType === 'mainFrame';
  if (responseErrorReason) {
    const error = netErrorOfReason(responseErrorReason);
    if (isMain) owner.contents.documentAnswered({ status: -1, statusText: '', error });
    failed(owner.contents, request, responseErrorReason);
    return browser.send('Fetch.continueResponse', { requestId });
  }
  if (isMain) owner.contents.documentAnswered({ status, statusText });
  const own: Record<string, string[]> = {};
  for (const { name, value } of paused.responseHeaders ?? []) own[name] = [...(own[name] ?? []), value];
  const headers = await headersReceived(owner, request, status, statusText, own);
  if (!headers) return refuse(browser, paused, owner, 'BlockedByClient', request);
  completed(owner.contents, request, status, statusText, headers);
  if (staysEmpty(paused, owner, headers)) return showNothing(browser, paused);
  if (headers === own) return browser.send('Fetch.continueResponse', { requestId });
  return browser.send('Fetch.continueResponse', { requestId, responseCode: status, responseHeaders: listed(headers) });
}

/** What shows a PDF is a plugin: without it the document comes, and there is nothing in it. */
function staysEmpty({ resourceType }: Paused, { contents }: Owner, headers: Headers): boolean {
  const header = (wanted: string) =>
    [Object.entries(headers).find(([name]) => name.toLowerCase() === wanted)?.[1] ?? ''].flat().join();
  const isPdf = /^application\/pdf\b/i.test(header('content-type'));
  const isSaved = /^\s*attachment\b/i.test(header('content-disposition'));
  return resourceType === 'Document' && isPdf && !isSaved && !contents.hasPlugins;
}

const showNothing = (browser: ProtocolSession, { requestId }: Paused) =>
  browser.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: 200,
    responseHeaders: [{ name: 'Content-Type', value: 'text/html' }],
  });

function listed(headers: Headers): Protocol.Fetch.HeaderEntry[] {
  const forBrowser = (name: string, value: string) => {
    if (/^content-security-policy/i.test(name)) return toBrowserPolicy(value);
    return /^location$/i.test(name) ? toBrowserAddress(value) : value;
  };
  return Object.entries(headers).flatMap(([name, values]) =>
    [values].flat().map(value => ({ name, value: forBrowser(name, value) })),
  );
}

const flat = (headers: Headers): Record<string, string> =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, [value].flat().join(', ')]));
