import type { Protocol } from 'devtools-protocol';
import type { WebFrameMain } from '../page/frames.ts';
import type { WebContents } from '../webContents.ts';

export type ResourceType = Electron.OnBeforeRequestListenerDetails['resourceType'];

/** What every listener of a request is told. */
export interface RequestFacts {
  id: number;
  url: string;
  method: string;
  resourceType: ResourceType;
  referrer: string;
  timestamp: number;
  uploadData: Electron.UploadData[];
  webContentsId?: number;
  webContents?: WebContents;
  frame?: WebFrameMain | null;
}

type Callback<Response> = (response: Response) => void;
type Listener<Facts, Response> = (details: Facts, callback: Callback<Response>) => void;
type Filter = Electron.WebRequestFilter;

export type WithRequestHeaders = RequestFacts & { requestHeaders: Record<string, string> };
export type WithResponse = RequestFacts & {
  statusCode: number;
  statusLine: string;
  responseHeaders?: Record<string, string[]>;
};

const types: Partial<Record<Protocol.Network.ResourceType, ResourceType>> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  XHR: 'xhr',
  Fetch: 'xhr',
  EventSource: 'xhr',
  Ping: 'ping',
  CSPViolationReport: 'cspReport',
  Media: 'media',
  WebSocket: 'webSocket',
};

export function resourceTypeOf(type: Protocol.Network.ResourceType, isMainFrame: boolean): ResourceType {
  if (type === 'Document') return isMainFrame ? 'mainFrame' : 'subFrame';
  return types[type] ?? 'other';
}

/** One listener for each step, as in Electron: the last one set is the one that is asked. */
class Step<Facts extends RequestFacts, Response extends object> {
  #listener: Listener<Facts, Response> | null = null;
  #filter: Filter | null = null;

  set(...given: [Listener<Facts, Response> | null] | [Filter, Listener<Facts, Response> | null]) {
    this.#filter = given.length === 2 ? given[0] : null;
    this.#listener = given.length === 2 ? given[1] : given[0];
  }

  concerns(url: string, type: ResourceType): boolean {
    return this.#listener !== null && (this.#filter === null || matches(this.#filter, url, type));
  }

  ask(details: Facts): Promise<Partial<Response>> {
    const listener = this.#listener;
    if (!listener || !this.concerns(details.url, details.resourceType)) return Promise.resolve({});
    return new Promise(resolve => listener(details, resolve));
  }
}

function matches({ urls, excludeUrls = [], types }: Filter, url: string, type: ResourceType): boolean {
  if (types && !(types as ResourceType[]).includes(type)) return false;
  return (
    (urls.length === 0 || urls.some(one => matchesPattern(one, url))) &&
    !excludeUrls.some(one => matchesPattern(one, url))
  );
}

/** Patterns such as `<all_urls>`, `*://*.example.com/*` and `app://renderer/*`. */
export function matchesPattern(pattern: string, url: string): boolean {
  if (pattern === '<all_urls>') return true;
  const parts = /^([^:]+):\/\/([^/]*)(\/.*)?$/.exec(pattern);
  const address = /^([^:]+):(?:\/\/([^/?#]*))?([^#]*)/.exec(url);
  if (!parts || !address) return false;
  const [, scheme, host = '', path = '/*'] = parts;
  if (scheme === '*' ? !/^(https?|wss?|ftp)$/.test(address[1]!) : scheme !== address[1]) return false;
  const at = address[2] ?? '';
  const atName = at.replace(/:\d+$/, '');
  const isHost =
    host === '*' ||
    host === at ||
    host === atName ||
    (host.startsWith('*.') && (atName === host.slice(2) || atName.endsWith(host.slice(1))));
  const glob = path.split('*').map(part => part.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'));
  return isHost && new RegExp(`^${glob.join('.*')}$`, 's').test(address[3] || '/');
}

/** Listeners that only hear. */
class Report<Facts extends RequestFacts> {
  #listener: ((details: Facts) => void) | null = null;
  #filter: Filter | null = null;

  set(...given: [((details: Facts) => void) | null] | [Filter, ((details: Facts) => void) | null]) {
    this.#filter = given.length === 2 ? given[0] : null;
    this.#listener = given.length === 2 ? given[1] : given[0];
  }

  get isHeard(): boolean {
    return this.#listener !== null;
  }

  tell(details: Facts) {
    if (!this.#filter || matches(this.#filter, details.url, details.resourceType)) this.#listener?.(details);
  }
}

export class WebRequest {
  readonly completed = new Report<WithResponse & { fromCache: boolean; error: string }>();
  readonly errorOccurred = new Report<RequestFacts & { fromCache: boolean; error: string }>();
  readonly beforeRequest = new Step<RequestFacts, Electron.CallbackResponse>();
  readonly beforeSendHeaders = new Step<WithRequestHeaders, Electron.BeforeSendResponse>();
  readonly headersReceived = new Step<WithResponse, Electron.HeadersReceivedResponse>();

  onBeforeRequest(...given: Parameters<typeof this.beforeRequest.set>) {
    this.beforeRequest.set(...given);
  }

  onBeforeSendHeaders(...given: Parameters<typeof this.beforeSendHeaders.set>) {
    this.beforeSendHeaders.set(...given);
  }

  onHeadersReceived(...given: Parameters<typeof this.headersReceived.set>) {
    this.headersReceived.set(...given);
  }

  onCompleted(...given: Parameters<typeof this.completed.set>) {
    this.completed.set(...given);
  }

  onErrorOccurred(...given: Parameters<typeof this.errorOccurred.set>) {
    this.errorOccurred.set(...given);
  }
}
