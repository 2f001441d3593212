import { browser } from '../chromium/running.ts';
import { WindowPage } from '../views/windowPage.ts';
import type { WebContents } from '../webContents.ts';
import { Emitter, type PlatformEvent } from './emitter.ts';
import { Protocol } from './protocol.ts';
import { start } from './settings.ts';
import { defaultUserAgent } from './userAgent.ts';
import { WebRequest } from './webRequest.ts';

type Permission = Parameters<Parameters<Electron.Session['setPermissionRequestHandler']>[0] & object>[1];
type CheckedPermission = Parameters<Parameters<Electron.Session['setPermissionCheckHandler']>[0] & object>[1];
type RequestDetails = Electron.PermissionRequest | Electron.MediaAccessPermissionRequest;

export type PermissionRequestHandler = (
  contents: WebContents,
  permission: Permission,
  callback: (granted: boolean) => void,
  details: RequestDetails,
) => void;
export type PermissionCheckHandler = (
  contents: WebContents | null,
  permission: CheckedPermission,
  requestingOrigin: string,
  details: Electron.PermissionCheckHandlerHandlerDetails,
) => boolean;
/** What a page wants to save. */
export class DownloadItem extends Emitter<{
  done: [event: PlatformEvent, state: 'completed' | 'cancelled' | 'interrupted'];
}> {
  readonly getURL: () => string;
  readonly getFilename: () => string;
  readonly getTotalBytes: () => number;
  /** For the stand-in itself. */
  saveDialog: Electron.SaveDialogOptions = {};

  constructor(url: string, name: string, size: number) {
    super();
    this.getURL = () => url;
    this.getFilename = () => name;
    this.getTotalBytes = () => size;
  }

  setSaveDialogOptions(options: Electron.SaveDialogOptions) {
    this.saveDialog = options;
  }
}

export interface SessionEvents {
  'will-download': [event: PlatformEvent, item: DownloadItem, contents: WebContents];
}

const ON_DISK = 'persist:';

export class Session extends Emitter<SessionEvents> {
  readonly protocol = new Protocol();
  readonly webRequest = new WebRequest();
  #contextId: Promise<string> | undefined;
  readonly partition: string;
  /** For the stand-in itself. */
  handlers: {
    permissionRequest: PermissionRequestHandler | null;
    permissionCheck: PermissionCheckHandler | null;
  } = { permissionRequest: null, permissionCheck: null };

  constructor(partition: string) {
    super();
    this.partition = partition;
  }

  /**
   * For the stand-in itself: the browser context of the pages in windows of their own. Pages that are laid into a window
   * keep their data by the name of the partition.
   */
  contextId(): Promise<string> {
    this.#contextId ??= browser()
      .send('Target.createBrowserContext', {})
      .then(({ browserContextId }) => browserContextId);
    return this.#contextId;
  }

  /** For the stand-in itself: how a site knows the pages; null for the browser's own. */
  identity: { userAgent: string; acceptLanguage?: string } | null = null;
  /** For the stand-in itself: nothing but private schemes reaches a partition behind a proxy. */
  proxy: string | null = null;

  setUserAgent(userAgent: string, acceptLanguages?: string) {
    this.identity = { userAgent, ...(acceptLanguages !== undefined && { acceptLanguage: acceptLanguages }) };
  }

  getUserAgent = () => this.identity?.userAgent ?? defaultUserAgent();

  async setProxy({ proxyRules = '', mode }: Electron.ProxyConfig): Promise<void> {
    this.proxy = mode === 'direct' || proxyRules === '' || proxyRules.startsWith('direct:') ? null : proxyRules;
  }

  /** As on a Linux desktop that keeps the system's proxy in the environment. */
  async resolveProxy(url: string): Promise<string> {
    const { hostname } = new URL(url);
    const { HTTPS_PROXY: proxy } = start.env;
    if (!proxy || hostname === 'localhost' || hostname === '127.0.0.1') return 'DIRECT';
    return `PROXY ${new URL(proxy).host}`;
  }

  /** The browser writes them as it ends. */
  readonly cookies = { flushStore: async () => {} };

  /** There is no dictionary here. */
  setSpellCheckerEnabled(_enabled: boolean) {}

  /** No device is ever offered to a page here. */
  setDevicePermissionHandler(_handler: ((details: Electron.DevicePermissionHandlerHandlerDetails) => boolean) | null) {}

  /** No page gets a picture of the screen here, whatever is answered. */
  setDisplayMediaRequestHandler(
    _handler: Parameters<Electron.Session['setDisplayMediaRequestHandler']>[0],
    _options?: Electron.DisplayMediaRequestHandlerOpts,
  ) {}

  async clearStorageData(_options?: Electron.ClearStorageDataOptions): Promise<void> {
    const context = this.#contextId;
    if (context) await browser().send('Storage.clearCookies', { browserContextId: await context });
    await WindowPage.wipe(this.partition);
  }

  /** Goes with the rest: nothing here is cached on its own. */
  async clearCache(): Promise<void> {}

  /** No page here signs in by the browser's own box. */
  async clearAuthCache(): Promise<void> {}

  isPersistent(): boolean {
    return this.partition === '' || this.partition.startsWith(ON_DISK);
  }

  setPermissionRequestHandler(handler: PermissionRequestHandler | null) {
    this.handlers.permissionRequest = handler;
  }

  setPermissionCheckHandler(handler: PermissionCheckHandler | null) {
    this.handlers.permissionCheck = handler;
  }
}

const sessions = new Map<string, Session>();

/** Nothing is cached but what the browser itself keeps, so the option for that says nothing here. */
function fromPartition(partition: string, _options?: Electron.FromPartitionOptions): Session {
  let found = sessions.get(partition);
  if (!found) sessions.set(partition, (found = new Session(partition)));
  return found;
}

/** The session that these preferences name. */
export const sessionOf = ({ session, partition = '' }: Electron.WebPreferences): Session =>
  (session as unknown as Session | undefined) ?? fromPartition(partition);

export const session = {
  fromPartition,
  get defaultSession() {
    return fromPartition('');
  },
};
