import { writeFile } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Session } from '../chromium/connection.ts';
import { platformEvent } from '../session/emitter.ts';
import { toApplicationAddress } from '../session/schemes.ts';
import { DownloadItem } from '../session/session.ts';
import { dialog } from '../surfaces/dialog.ts';
import type { WebContents } from '../webContents.ts';
import { frameOwners } from './pages.ts';

const BLOB = 'blob:';

interface Begun {
  contents: WebContents;
  url: string;
  name: string;
}

/**
 * The browser itself keeps none. The application hears of each, with a name and a size, and what it does not object to is
 * loaded anew and saved where the person says.
 */
export function answerDownloads(browser: Session) {
  const begun = new Map<string, Begun>();
  browser.tell('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true });
  browser.on('Browser.downloadWillBegin', ({ guid, frameId, url, suggestedFilename: name }) => {
    const contents = frameOwners.get(frameId)?.contents;
    if (contents) begun.set(guid, { contents, url, name });
  });
  // Only now the size is known.
  browser.on('Browser.downloadProgress', ({ guid, totalBytes }) => {
    const download = begun.get(guid);
    if (!download || !begun.delete(guid)) return;
    const { contents, url, name } = download;
    save(wanted(contents, url, name, totalBytes), () =>
      url.startsWith(BLOB) ? ownBytes(contents, url) : bytesAt(contents, url),
    );
  });
}

/** As the application itself asks for it, with the cookies of the page. */
export async function download(contents: WebContents, url: string) {
  const loaded = bytesAt(contents, url);
  const bytes = await loaded.catch(() => null);
  const name = basename(new URL(url).pathname) || 'download';
  save(wanted(contents, url, name, bytes?.length ?? 0), () => loaded);
}

/** Null when the application objects. */
function wanted(contents: WebContents, url: string, name: string, size: number): DownloadItem | null {
  const address = url.startsWith(BLOB)
    ? BLOB + toApplicationAddress(url.slice(BLOB.length))
    : toApplicationAddress(url);
  const item = new DownloadItem(address, name, size);
  const event = platformEvent();
  contents.session.emit('will-download', event, item, contents);
  return event.defaultPrevented ? null : item;
}

async function save(item: DownloadItem | null, load: () => Promise<Buffer>) {
  if (!item) return;
  const done = (state: 'completed' | 'cancelled' | 'interrupted') => item.emit('done', platformEvent(), state);
  try {
    // Before the question: a page gives up its bytes after a while.
    const bytes = await load();
    const { filePath } = await dialog.showSaveDialog({
      title: item.getURL(),
      defaultPath: item.getFilename(),
      ...item.saveDialog,
    });
    if (filePath) await writeFile(filePath, bytes);
    done(filePath ? 'completed' : 'cancelled');
  } catch (error) {
    process.emitWarning(`A download was not saved: ${error}`);
    done('interrupted');
  }
}

async function bytesAt(contents: WebContents, url: string): Promise<Buffer> {
  const session = await contents.opened;
  const options = { disableCache: false, includeCredentials: true };
  const { resource } = await session.send('Network.loadNetworkResource', {
    frameId: contents.mainFrame.id,
    url,
    options,
  });
  const { success, stream: handle, netErrorName, httpStatusCode } = resource;
  if (!success || !handle) throw new Error(netErrorName ?? `status ${httpStatusCode}`);
  const parts: Buffer[] = [];
  for (let isEnd = false; !isEnd; ) {
    const { data, base64Encoded, eof } = await session.send('IO.read', { handle });
    parts.push(Buffer.from(data, base64Encoded ? 'base64' : 'utf8'));
    isEnd = eof;
  }
  session.tell('IO.close', { handle });
  return Buffer.concat(parts);
}

/** What a page made itself is known to that page alone. */
async function ownBytes(contents: WebContents, url: string): Promise<Buffer> {
  const encoded = await contents.executeJavaScript(`
    fetch(${JSON.stringify(url)}).then(answer => answer.blob()).then(blob => new Promise((resolve, reject) => {
      const reader = new FileReader();
      reader.onload = () => resolve(reader.result.slice(reader.result.indexOf(',') + 1));
      reader.onerror = () => reject(reader.error);
      reader.readAsDataURL(blob);
    }))`);
  return Buffer.from(String(encoded), 'base64');
}
