import type { session } from 'electron';

/** What a filter may know of a request. */
export type PageRequest = Pick<
  Electron.OnBeforeRequestListenerDetails,
  'url' | 'method' | 'resourceType' | 'webContentsId'
>;

type ResponseHeaders = Record<string, string[]>;
export type RequestFilter = (request: PageRequest) => boolean;
export type HeaderChange = (request: PageRequest, headers: ResponseHeaders) => ResponseHeaders;
export type SchemeHandler = (request: Request) => Response | Promise<Response>;

/** Who asks for a permission, and from where. */
export interface PermissionAsker {
  page: { getURL(): string } | null;
  address: string;
  isMainFrame: boolean;
}

export interface PermissionRules {
  /** Whether the page has the permission already. */
  check(permission: string, asker: PermissionAsker): boolean;
  /** The page asks for it. */
  request(permission: string, asker: PermissionAsker): boolean | Promise<boolean>;
}

/**
 * The one owner of a session. The platform keeps a single listener for each of these matters and forgets the earlier
 * one without a word, so nobody else may touch the session.
 */
export interface Partition {
  /** A request that any filter blocks is not sent. Answers what removes the filter. */
  blockRequests(isBlocked: RequestFilter): () => void;
  /** Each change gets the headers as the one before left them. */
  changeHeaders(change: HeaderChange): () => void;
  /** Serves a private scheme, in place of an earlier handler. */
  serve(scheme: string, handler: SchemeHandler): () => void;
  /** Until this is called, the platform's own rules hold. */
  decidePermissions(rules: PermissionRules): void;
  /** All but those from the addresses that are wanted. Where to save them the system asks the person. */
  refuseDownloads(isWanted?: (address: string) => boolean): void;
}

export type OwnedSession = Pick<
  typeof session.defaultSession,
  'webRequest' | 'protocol' | 'setPermissionCheckHandler' | 'setPermissionRequestHandler' | 'on'
>;

const owners = new WeakMap<OwnedSession, Partition>();

export function partitionOf(session: OwnedSession): Partition {
  let owner = owners.get(session);
  if (!owner) {
    owner = createPartition(session);
    owners.set(session, owner);
  }
  return owner;
}

function createPartition(session: OwnedSession): Partition {
  const filters = new Set<RequestFilter>();
  const changes = new Set<HeaderChange>();
  const handlers = new Map<string, SchemeHandler>();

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
      isNeeded
        ? (answer, callback) => {
            let headers = answer.responseHeaders ?? {};
            for (const change of changes) headers = change(answer, headers);
            callback({ responseHeaders: headers });
          }
        : null,
    );

  return {
    blockRequests: isBlocked => listed(filters, isBlocked, filterRequests),
    changeHeaders: change => listed(changes, change, rewriteHeaders),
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
      session.setPermissionCheckHandler((page, permission, address, { isMainFrame }) =>
        check(permission, { page, address, isMainFrame }),
      );
      session.setPermissionRequestHandler(async (page, permission, answer, { requestingUrl, isMainFrame }) => {
        try {
          answer(await request(permission, { page, address: requestingUrl, isMainFrame }));
        } catch {
          answer(false);
        }
      });
    },
    refuseDownloads(isWanted = () => false) {
      session.on('will-download', (event, item) => {
        if (!isWanted(item.getURL())) event.preventDefault();
      });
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
