/** Which documents of a chat may be read in the cloud: as Core says it, never as the page remembers it. */
import {
  type AssistantAttachmentCloudParseState,
  type AssistantAttachmentCloudParseStateItem,
  assistantAttachmentCloudParseChipState,
} from '../../../core-adapter/attachments/cloudParseState.ts';
import { api, ask, isRefusal, type Refusal, settled } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';

export const cloudParse = createStore<ReadonlyMap<string, AssistantAttachmentCloudParseState>>(new Map());
/** Whose documents somebody looks at. */
const seen = new Set<string>();

async function read(chat: string): Promise<void> {
  const answer = await ask(api.documentAttachment.cloudParseState(chat));
  if (isRefusal(answer)) {
    // Out of reach for a moment: who looks again asks again.
    if (!answer.status || answer.status >= 500) seen.delete(chat);
    return;
  }
  cloudParse.set(all => new Map(all).set(chat, answer.state));
}

export function lookAtCloudParse(chat: string): void {
  if (seen.has(chat)) return;
  seen.add(chat);
  void read(chat);
}
// What the person has decided during an answer.
api.on('runtime:run', ({ sessionId, run }) => {
  if (!run.pending && seen.has(sessionId)) void read(sessionId);
});

async function withdrawn(
  chat: string,
  asked: Promise<unknown>,
  isHeld: (state: AssistantAttachmentCloudParseState) => boolean,
): Promise<Refusal | null> {
  const answer = await settled(asked, async () => {
    const now = await ask(api.documentAttachment.cloudParseState(chat));
    return isRefusal(now) ? null : !isHeld(now.state);
  });
  await read(chat);
  return isRefusal(answer) ? answer : null;
}

/** Core asks again before it reads the document the next time. */
export const withdrawForDocument = (
  chat: string,
  { attachmentId }: Pick<AssistantAttachmentCloudParseStateItem, 'attachmentId'>,
): Promise<Refusal | null> =>
  withdrawn(chat, api.documentAttachment.withdrawCloudParseConsent({ attachmentId }), ({ attachments }) =>
    attachments.some(
      one =>
        one.attachmentId === attachmentId && assistantAttachmentCloudParseChipState(one).decision !== 'ask_next_time',
    ),
  );

export const withdrawForFormat = (chat: string, format: string): Promise<Refusal | null> =>
  withdrawn(
    chat,
    api.documentAttachment.withdrawConversationCloudParseConsent({ conversationId: chat, format }),
    ({ sameFormatConsents }) => sameFormatConsents.some(one => one.format === format),
  );
