import { writeFile } from 'node:fs/promises';
import type { Session } from '../chromium/connection.ts';
import { platformEvent } from '../session/emitter.ts';
import { toApplicationAddress } from '../session/schemes.ts';
import { dialog } from '../surfaces/dialog.ts';
import type { WebContents } from '../webContents.ts';
import { frameOwners } from './pages.ts';

const BLOB = 'blob:';

/**
 * The browser itself keeps none. The application hears of each, with a name and a size, and what a page made itself is
 * saved where the person says, unless the application objects.
 */
export function answerDownloads(browser: Session) {
  browser.tell('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true });
  browser.on('Browser.downloadWillBegin', ({ frameId, url, suggestedFilename }) => {
    const owner = frameOwners.get(frameId)?.contents;
    if (!owner) return;
    const isBlob = url.startsWith(BLOB);
    const address = isBlob ? BLOB + toApplicationAddress(url.slice(BLOB.length)) : toApplicationAddress(url);
    const item = {
      getURL: () => address,
      getFilename: () => suggestedFilename,
      // Known only once the bytes come, which they never do.
      getTotalBytes: () => 0,
    };
    const event = platformEvent();
    owner.session.emit('will-download', event, item, owner);
    if (isBlob && !event.defaultPrevented) {
      save(owner, url, suggestedFilename).catch(error => process.emitWarning(`A download was not saved: ${error}`));
    }
  });
}

async function save(contents: WebContents, url: string, name: string) {
  // Before the question: a page gives up its bytes after a while.
  const encoded = await contents.executeJavaScript(`
    fetch(${JSON.stringify(url)}).then(answer => answer.blob()).then(blob => new Promise((resolve, reject) => {
      const reader = new FileReader();
      reader.onload = () => resolve(reader.result.slice(reader.result.indexOf(',') + 1));
      reader.onerror = () => reject(reader.error);
      reader.readAsDataURL(blob);
    }))`);
  const { filePath } = await dialog.showSaveDialog({ defaultPath: name });
  if (filePath) await writeFile(filePath, Buffer.from(String(encoded), 'base64'));
}
