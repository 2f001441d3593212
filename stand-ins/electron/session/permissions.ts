import { browser } from '../chromium/running.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { AskedPermission } from '../page/pageWatcher.ts';
import type { WebContents } from '../webContents.ts';
import { toBrowserAddress } from './schemes.ts';

type Checked = {
  permission: 'media' | 'notifications' | 'clipboard-read' | 'clipboard-sanitized-write';
  mediaType?: 'audio' | 'video';
};

/** The browser's names of what the application decides. */
const known: Record<string, Checked> = {
  microphone: { permission: 'media', mediaType: 'audio' },
  camera: { permission: 'media', mediaType: 'video' },
  notifications: { permission: 'notifications' },
  'clipboard-read': { permission: 'clipboard-read' },
  'clipboard-write': { permission: 'clipboard-sanitized-write' },
};

async function set(contents: WebContents, origin: string, name: string, granted: boolean) {
  const browserContextId = await contents.place.contextId();
  await browser().send('Browser.setPermission', {
    permission: { name },
    setting: granted ? 'granted' : 'denied',
    origin,
    ...(browserContextId && { browserContextId }),
  });
}

/** Private schemes have no origin of their own in Node. */
function originOf(url: string): string {
  const { protocol, host } = new URL(url);
  return `${protocol}//${host}/`;
}

/** Null for a page that belongs to no place, such as one of `data:`. */
function browserOrigin(url: string): string | null {
  const { origin } = new URL(toBrowserAddress(url));
  return origin === 'null' ? null : origin;
}

/** Before a document loads: the browser then knows what its page may do, and tells it without asking again. */
export async function checkPermissions(contents: WebContents, url: string): Promise<void> {
  const check = contents.session.handlers.permissionCheck;
  const origin = originOf(url);
  const place = browserOrigin(url);
  if (!place) return;
  await Promise.all(
    Object.entries(known).map(([name, { permission, mediaType }]) => {
      const details = {
        isMainFrame: true,
        requestingUrl: url,
        securityOrigin: origin,
        ...(mediaType && { mediaType }),
      };
      return set(contents, place, name, check ? check(contents, permission, origin, details) : true);
    }),
  );
}

/** A script of the page asks; the application's answer becomes that of the browser. */
export async function requestPermission(
  contents: WebContents,
  frame: WebFrameMain,
  asked: AskedPermission,
): Promise<boolean> {
  const handler = contents.session.handlers.permissionRequest;
  const { name, mediaTypes } = asked;
  const isMainFrame = frame === contents.mainFrame;
  const origin = originOf(frame.url);
  const details = { isMainFrame, requestingUrl: frame.url, ...(mediaTypes && { mediaTypes, securityOrigin: origin }) };
  const granted = await new Promise<boolean>(resolve => {
    if (handler) handler(contents, name, resolve, details);
    else resolve(true);
  });
  const place = browserOrigin(frame.url);
  if (granted && mediaTypes) contents.place.allow(['media']);
  if (!place) return granted;
  const names = mediaTypes?.map(type => (type === 'audio' ? 'microphone' : 'camera')) ?? [name];
  await Promise.all(names.map(one => set(contents, place, one, granted)));
  return granted;
}
