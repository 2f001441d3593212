/** A picture that an answer brings is to be seen. Where its card may not draw it, it opens beside the chat by itself. */
import type { WindowMessage } from '../../window-contract/requests/chat.ts';
import { shownArtifactOf } from '../artifacts/shownArtifact.ts';
import { chats, places } from '../chat/state/stores.ts';
import { bringView, openHome } from '../page/openView.ts';
import { hasRoomBeside } from '../page/regions.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { picturesOf } from './artifactKinds.ts';

/** Whether this window may draw pictures of others itself. It stays as the application was started. */
let mayDraw: Promise<boolean> | null = null;
export const mayDrawPictures = () =>
  (mayDraw ??= ask(api.isolatedImage.inlinePolicy()).then(policy => !isRefusal(policy) && policy.inlineImages));

/** By version. Each is new once. */
const seen = new Set<string>();

/** The person goes along with the end of the chat, and its window has room for both. */
const isInSight = (chat: string) =>
  openHome() === chat && !document.hidden && places.of(chat) === undefined && hasRoomBeside(innerWidth);

async function show({ sessionId: chat, message }: { sessionId: string; message: WindowMessage }) {
  const { runId, assistantArtifact } = message;
  const artifact = shownArtifactOf(assistantArtifact);
  if (!runId || !artifact || picturesOf(artifact).length === 0) return;
  // What an earlier answer brought is told again when something about it changes.
  if (seen.has(artifact.artifactVersionId) || !chats.of(chat).runs.get(runId)?.wasSeen) return;
  seen.add(artifact.artifactVersionId);
  if (isInSight(chat) && !(await mayDrawPictures()) && isInSight(chat))
    bringView('artifact', artifact, { chat, runId });
}
api.on('chat:complete', show);
api.on('conversation:artifact', show);
