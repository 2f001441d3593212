import type { session } from 'electron';

/** What a filter may know of a request. */
export type PageRequest = Pick<
  Electron.OnBeforeRequestListenerDetails,
  'url' | 'method' | 'resourceType' | 'webContentsId'
>;

type ResponseHeaders = Record<string, string[]>;
type RequestHeaders = Record<string, string>;
export type RequestFilter = (request: PageRequest) => boolean;
export type HeaderChange = (headers: ResponseHeaders) => ResponseHeaders;
export type RequestHeaderChange = (request: PageRequest, headers: RequestHeaders) => RequestHeaders;
/** How a request ended: with the status of its answer, or with the engine's name of what went wrong. */
export type RequestOutcome = { status: number } | { error: string };
export type OutcomeListener = (request: PageRequest, outcome: RequestOutcome) => void;

/** A file that a page wants to save. */
export interface PageDownload {
  address: string;
  /** As the site suggests it. */
  name: string;
  /** 0 when nobody knows. */
  bytes: number;
  /** The number of the page, if there still is one. */
  pageId: number | null;
}
export type SchemeHandler = (request: Request) => Response | Promise<Response>;

/** Who asks for a permission, and from where. */
export interface PermissionAsker {
  page: { getURL(): string } | null;
  address: string;
  isMainFrame: boolean;
  /** For `media`: sound, pictures or both. */
  mediaTypes?: readonly string[];
}

export interface PermissionRules {
  /** Whether the page has the permission already. */
  check(permission: string, asker: PermissionAsker): boolean;
  /** The page asks for it. */
  request(permission: string, asker: PermissionAsker): boolean | Promise<boolean>;
}

/** What sites learn of the browser that a page runs in. */
export interface BrowserIdentity {
  userAgent: string;
  acceptLanguages?: string;
}

/**
 * The one owner of a session. The platform keeps a single listener for each of these matters and forgets the earlier
 * one without a word, so nobody else may touch the session.
 */
export interface Partition {
  /** A request that any filter blocks is not sent. Answers what removes the filter. */
  blockRequests(isBlocked: RequestFilter): () => void;
  /** Of pages, not of what they load. Each change gets the headers as the one before left them. */
  changePageHeaders(change: HeaderChange): () => void;
  /** The same for what is sent. */
  changeRequestHeaders(change: RequestHeaderChange): () => void;
  /** Hears of each request that ended. */
  watchOutcomes(listener: OutcomeListener): () => void;
  /** Serves a private scheme, in place of an earlier handler. */
  serve(scheme: string, handler: SchemeHandler): () => void;
  /**
   * Until this is called, the platform's own rules hold. From then on no page gets a device, and none a picture of the
   * screen.
   */
  decidePermissions(rules: PermissionRules): void;
  /** Until this is called, every download goes on. Where to save it the system asks the person. */
  decideDownloads(isWanted: (download: PageDownload) => boolean): void;
  /**
   * The page's next download from this address goes on, whatever is decided. Answers what takes that back. `onFailed` is
   * for a file that did not come whole, not for one that the person cancelled.
   */
  passDownloadOnce(pageId: number, address: string, onFailed?: () => void): () => void;
  defaultUserAgent(): string;
  present(identity: BrowserIdentity): void;
  /** Rules of the engine's own, such as `socks5://127.0.0.1:9`. */
  sendThrough(proxy: string): void;
  /** Forgets what pages stored, what was cached and who is signed in. False when some of it could not be. */
  wipe(): Promise<boolean>;
}

export type OwnedSession = Pick<
  typeof session.defaultSession,
  | 'webRequest'
  | 'protocol'
  | 'setPermissionCheckHandler'
  | 'setPermissionRequestHandler'
  | 'setDevicePermissionHandler'
  | 'setDisplayMediaRequestHandler'
  | 'setSpellCheckerEnabled'
  | 'setUserAgent'
  | 'getUserAgent'
  | 'setProxy'
  | 'cookies'
  | 'clearStorageData'
  | 'clearCache'
  | 'clearAuthCache'
  | 'on'
>;

const owners = new Map<OwnedSession, Partition>();

export function partitionOf(session: OwnedSession): Partition {
  let owner = owners.get(session);
  if (!owner) {
    owner = createPartition(session);
    owners.set(session, owner);
  }
  return owner;
}

/** Writes down who is signed in to which site. Left to itself the platform does so half a minute later. */
export const keepCookies = () =>
  Promise.allSettled([...owners.keys()].map(async ({ cookies }) => cookies.flushStore()));

function createPartition(session: OwnedSession): Partition {
  const filters = new Set<RequestFilter>();
  const changes = new Set<HeaderChange>();
  const sentChanges = new Set<RequestHeaderChange>();
  const listeners = new Set<OutcomeListener>();
  const handlers = new Map<string, SchemeHandler>();
  const passes = new Set<{ pageId: number; address: string; onFailed?: (() => void) | undefined }>();
  let isWanted: ((download: PageDownload) => boolean) | null = null;

  /** Listeners cost time with each request: they exist only while somebody needs them. */
  function listed<T>(set: Set<T>, member: T, listen: (isNeeded: boolean) => void) {
    set.add(member);
    if (set.size === 1) listen(true);
    return () => {
      if (set.delete(member) && set.size === 0) listen(false);
    };
  }

  const filterRequests = (isNeeded: boolean) =>
    session.webRequest.onBeforeRequest(
      isNeeded
        ? (request, callback) => callback({ cancel: [...filters].some(isBlocked => blocks(isBlocked, request)) })
        : null,
    );

  const rewriteHeaders = (isNeeded: boolean) =>
    session.webRequest.onHeadersReceived(
      { urls: ['<all_urls>'], types: ['mainFrame'] },
      isNeeded
        ? (answer, callback) => {
            let headers = answer.responseHeaders ?? {};
            for (const change of changes) headers = change(headers);
            callback({ responseHeaders: headers });
          }
        : null,
    );

  const rewriteRequestHeaders = (isNeeded: boolean) =>
    session.webRequest.onBeforeSendHeaders(
      isNeeded
        ? (request, callback) => {
            let headers = request.requestHeaders;
            for (const change of sentChanges) headers = change(request, headers);
            callback({ requestHeaders: headers });
          }
        : null,
    );

  const tellOutcome = (request: PageRequest, outcome: RequestOutcome) => {
    for (const listener of listeners) listener(request, outcome);
  };
  const listenToOutcomes = (isNeeded: boolean) => {
    session.webRequest.onCompleted(isNeeded ? request => tellOutcome(request, { status: request.statusCode }) : null);
    session.webRequest.onErrorOccurred(isNeeded ? request => tellOutcome(request, { error: request.error }) : null);
  };

  session.on('will-download', (event, item, page) => {
    const address = item.getURL();
    const pageId = page?.id ?? null;
    // Otherwise the dialog is headed by the address, which may be no more than a number.
    item.setSaveDialogOptions({ title: item.getFilename() });
    const pass = [...passes].find(one => one.pageId === pageId && one.address === address);
    if (pass) {
      passes.delete(pass);
      item.once('done', (_event, state) => void (state === 'interrupted' && pass.onFailed?.()));
    } else if (isWanted?.({ address, name: item.getFilename(), bytes: item.getTotalBytes(), pageId }) === false) {
      event.preventDefault();
    }
  });

  return {
    blockRequests: isBlocked => listed(filters, isBlocked, filterRequests),
    changePageHeaders: change => listed(changes, change, rewriteHeaders),
    changeRequestHeaders: change => listed(sentChanges, change, rewriteRequestHeaders),
    watchOutcomes: listener => listed(listeners, listener, listenToOutcomes),
    serve(scheme, handler) {
      if (!handlers.has(scheme)) {
        session.protocol.handle(scheme, async request => {
          const current = handlers.get(scheme);
          return current ? current(request) : new Response(null, { status: 404 });
        });
      }
      handlers.set(scheme, handler);
      return () => {
        if (handlers.get(scheme) !== handler) return;
        handlers.delete(scheme);
        session.protocol.unhandle(scheme);
      };
    },
    decidePermissions({ check, request }) {
      session.setPermissionCheckHandler((page, permission, address, { isMainFrame, mediaType }) =>
        check(permission, { page, address, isMainFrame, ...(mediaType && { mediaTypes: [mediaType] }) }),
      );
      session.setPermissionRequestHandler(async (page, permission, answer, details) => {
        const { requestingUrl: address, isMainFrame } = details;
        const { mediaTypes } = details as Electron.MediaAccessPermissionRequest;
        try {
          answer(await request(permission, { page, address, isMainFrame, ...(mediaTypes && { mediaTypes }) }));
        } catch {
          answer(false);
        }
      });
      session.setDevicePermissionHandler(() => false);
      // The platform takes null as a refusal, which its types do not say.
      session.setDisplayMediaRequestHandler((_request, answer) => answer(null as unknown as Electron.Streams));
    },
    decideDownloads(decide) {
      isWanted = decide;
    },
    passDownloadOnce(pageId, address, onFailed) {
      const pass = { pageId, address, onFailed };
      passes.add(pass);
      return () => void passes.delete(pass);
    },
    defaultUserAgent: () => session.getUserAgent(),
    present: ({ userAgent, acceptLanguages }) => session.setUserAgent(userAgent, acceptLanguages),
    sendThrough: proxy => void session.setProxy({ proxyRules: proxy }),
    async wipe() {
      const wiping = [session.clearStorageData(), session.clearCache(), session.clearAuthCache()];
      return (await Promise.allSettled(wiping)).every(({ status }) => status === 'fulfilled');
    },
  };
}

/** A filter that fails must not let through what it is there to stop. */
function blocks(isBlocked: RequestFilter, request: PageRequest): boolean {
  try {
    return isBlocked(request);
  } catch {
    return true;
  }
}
