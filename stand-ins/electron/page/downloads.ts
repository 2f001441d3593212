import { writeFile } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Session } from '../chromium/connection.ts';
import { platformEvent } from '../session/emitter.ts';
import { toApplicationAddress } from '../session/schemes.ts';
import type { DownloadItem } from '../session/session.ts';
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
    if (isWanted(contents, url, name, totalBytes)) {
      save(name, () => (url.startsWith(BLOB) ? ownBytes(contents, url) : bytesAt(contents, url)));
    }
  });
}

/** As the application itself asks for it, with the cookies of the page. */
export async function download(contents: WebContents, url: string) {
  const bytes = await bytesAt(contents, url).catch(() => null);
  if (!bytes) return;
  const name = basename(new URL(url).pathname) || 'download';
  if (isWanted(contents, url, name, bytes.length)) save(name, async () => bytes);
}

function isWanted(contents: WebContents, url: string, name: string, size: number): boolean {
  const address = url.startsWith(BLOB)
    ? BLOB + toApplicationAddress(url.slice(BLOB.length))
    : toApplicationAddress(url);
  const item: DownloadItem = { getURL: () => address, getFilename: () => name, getTotalBytes: () => size };
  const event = platformEvent();
  contents.session.emit('will-download', event, item, contents);
  return !event.defaultPrevented;
}

function save(name: string, load: () => Promise<Buffer>) {
  // Before the question: a page gives up its bytes after a while.
  const saved = load().then(async bytes => {
    const { filePath } = await dialog.showSaveDialog({ defaultPath: name });
    if (filePath) await writeFile(filePath, bytes);
  });
  saved.catch(error => process.emitWarning(`A download was not saved: ${error}`));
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
