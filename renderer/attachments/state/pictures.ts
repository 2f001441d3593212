/** Pictures that came with messages, as long as somebody may look at them again. */
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { session } from '../../state/stores.ts';

const HELD = 60;
const urls = new Map<string, Promise<string | null>>();

const end = async (url: Promise<string | null>) => {
  const made = await url;
  if (made) URL.revokeObjectURL(made);
};
session.onIdentity(() => {
  for (const url of urls.values()) void end(url);
  urls.clear();
});

async function read(attachmentId: string, conversationId: string): Promise<string | null> {
  const answer = await ask(api.attachment.picture(attachmentId, conversationId));
  if (isRefusal(answer)) return null;
  return URL.createObjectURL(new Blob([answer.bytes as Uint8Array<ArrayBuffer>], { type: answer.mimeType }));
}

/** Null when it can't be shown. It is asked for again then. */
export function pictureUrl(attachmentId: string, conversationId: string): Promise<string | null> {
  const known = urls.get(attachmentId);
  if (known) return known;
  const url = read(attachmentId, conversationId);
  urls.set(attachmentId, url);
  void url.then(made => made ?? urls.delete(attachmentId));
  for (const [oldest, one] of urls) {
    if (urls.size <= HELD) break;
    urls.delete(oldest);
    void end(one);
  }
  return url;
}
