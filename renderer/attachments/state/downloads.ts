/** What was fetched from conversations into the folder for downloads, since this page stands. */
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';

export interface Download {
  readonly downloadId: string;
  readonly receivedBytes: number;
  readonly totalBytes: number;
  /** Once it is there. */
  readonly path?: string;
  readonly refusal?: Refusal;
}

/** By attachment. */
export const downloads = createStore<ReadonlyMap<string, Download>>(new Map());

const change = (attachmentId: string, step: (held: Download) => Download | null) =>
  downloads.set(all => {
    const held = all.get(attachmentId);
    const next = held ? step(held) : null;
    if (next === held || (!next && !held)) return all;
    const changed = new Map(all);
    if (next) changed.set(attachmentId, next);
    else changed.delete(attachmentId);
    return changed;
  });

api.on('attachment:downloadProgress', ({ downloadId, receivedBytes, totalBytes }) => {
  for (const [attachmentId, held] of downloads.get()) {
    if (held.downloadId === downloadId) change(attachmentId, now => ({ ...now, receivedBytes, totalBytes }));
  }
});

export async function download(file: { attachmentId: string; name: string }, conversationId: string): Promise<void> {
  const { attachmentId } = file;
  const held = downloads.get().get(attachmentId);
  if (held && !held.refusal && !held.path) return;
  const downloadId = crypto.randomUUID();
  downloads.set(all => new Map(all).set(attachmentId, { downloadId, receivedBytes: 0, totalBytes: 0 }));
  const answer = await ask(api.attachment.download({ ...file, conversationId, downloadId }));
  const wasStopped = isRefusal(answer) && answer.code === 'attachment_download_cancelled';
  change(attachmentId, now => {
    if (now.downloadId !== downloadId) return now;
    if (wasStopped) return null;
    return isRefusal(answer) ? { ...now, refusal: answer } : { ...now, path: answer.path };
  });
}

export function stopDownload(attachmentId: string): void {
  const held = downloads.get().get(attachmentId);
  if (held) void ask(api.attachment.cancelDownload({ downloadId: held.downloadId }));
}

/** A file that was moved or deleted since can be fetched again. */
export async function reveal(attachmentId: string): Promise<void> {
  const path = downloads.get().get(attachmentId)?.path;
  if (path && isRefusal(await ask(api.attachment.reveal({ path })))) change(attachmentId, () => null);
}
