import { browser } from '../chromium/running.ts';
import type { WebContents } from '../webContents.ts';
import { Emitter, type PlatformEvent } from './emitter.ts';
import { Protocol } from './protocol.ts';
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
export interface DownloadItem {
  getURL(): string;
  getFilename(): string;
  getTotalBytes(): number;
}

export interface SessionEvents {
  'will-download': [event: PlatformEvent, item: DownloadItem, contents: WebContents];
}

const ON_DISK = 'persist:';

export class Session extends Emitter<SessionEvents> {
  readonly protocol = new Protocol();
  readonly webRequest = new WebRequest();
  /** For the stand-in itself: the browser context, or undefined for that of the profile. */
  readonly contextId: Promise<string | undefined>;
  readonly partition: string;
  /** For the stand-in itself. */
  handlers: {
    permissionRequest: PermissionRequestHandler | null;
    permissionCheck: PermissionCheckHandler | null;
  } = { permissionRequest: null, permissionCheck: null };

  constructor(partition: string) {
    super();
    this.partition = partition;
    this.contextId = partition
      ? browser()
          .send('Target.createBrowserContext', {})
          .then(({ browserContextId }) => browserContextId)
      : Promise.resolve(undefined);
    this.contextId.catch(() => {});
  }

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

function fromPartition(partition: string): Session {
  let found = sessions.get(partition);
  if (!found) sessions.set(partition, (found = new Session(partition)));
  return found;
}

export const session = {
  fromPartition,
  get defaultSession() {
    return fromPartition('');
  },
};
