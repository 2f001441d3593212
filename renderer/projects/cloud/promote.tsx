import {
  classifyProjectWorkspaceConversationPromotionFailure,
  parseProjectWorkspaceConversationPromotionRequest,
  parseProjectWorkspaceConversationPromotionResponse,
} from '../../../core-adapter/projects/projectWorkspacePromotion.ts';
import { projectRoutes } from '../../../core-contracts/projects/routes.ts';
import { chats } from '../../chat/state/stores.ts';
import { TextField } from '../../design/TextField.tsx';
import { asks, whileAsked } from '../../page/asks.ts';
import { markPlace } from '../../page/markPlace.ts';
import type { Ask } from '../../page/slots.ts';
import { isRefusal, isUnclear, type Refusal } from '../../state/bridge.ts';
import { createStore, useStore } from '../../state/createStore.ts';
import { conversations, route, settings } from '../../state/stores.ts';
import { textIn, useWords } from '../../words/useWords.ts';
import { context, postToProject, repeated } from '../core/coreClients.ts';
import { projectChanged } from '../core/projectList.ts';
import { cloudWords, promotionWords } from './cloudWords.ts';

/** What the person called the project, and what was asked for it: the same again makes no second one. */
interface Wish {
  title: string;
  request?: ReturnType<typeof parseProjectWorkspaceConversationPromotionRequest>;
}
const wishes = createStore<Readonly<Record<string, Wish>>>({});
const wish = (chat: string, next: Wish) => wishes.set(held => ({ ...held, [chat]: next }));

function Name({ ask }: { ask: Ask }) {
  const t = useWords(cloudWords);
  const chat = ask.chat ?? '';
  const title = useStore(wishes, held => held[chat]?.title ?? '');
  return (
    <TextField label={t.projectName} value={title} maxLength={120} onValue={next => wish(chat, { title: next })} />
  );
}

/** The newest thing that the chat has brought becomes the first of the project. */
function sourceOf(conversationId: string) {
  const found = chats
    .get()
    .get(conversationId)
    ?.messages.findLast(({ assistantArtifact, runId }) => assistantArtifact && runId);
  if (!found?.assistantArtifact || !found.runId) return { source: { conversationId }, importMode: 'empty' };
  const { artifactId, artifactVersionId } = found.assistantArtifact;
  return { source: { runId: found.runId, conversationId, artifactId, artifactVersionId }, importMode: 'primary' };
}

function requestOf(chat: string, { title, request }: Wish): Wish['request'] | null {
  const given = { title: title.trim(), ...sourceOf(chat), idempotencyKey: crypto.randomUUID() };
  try {
    return request ?? parseProjectWorkspaceConversationPromotionRequest(given);
  } catch {
    return null;
  }
}

async function promote(chat: string): Promise<Refusal | null> {
  const wished = wishes.get()[chat] ?? { title: '' };
  const { title } = wished;
  const refused = (why: keyof typeof promotionWords, refusal: Refusal = { success: false }) => ({
    ...refusal,
    error: textIn(promotionWords[why], settings.get().language),
  });
  const request = requestOf(chat, wished);
  if (!request) return refused('invalid_request');
  wish(chat, { title, request });
  const isStillHere = markPlace();
  const done = await repeated(async () => {
    const answer = await postToProject(projectRoutes.promote.path(), request);
    const held = context();
    if (!held) throw new Error('Authoritative ProductContext is unavailable.');
    return parseProjectWorkspaceConversationPromotionResponse(answer, held, request.source);
  });
  if (isRefusal(done)) {
    const code = isUnclear(done) ? null : (done.code ?? null);
    const why = classifyProjectWorkspaceConversationPromotionFailure(code);
    // Core has decided on this one: what the person tries next is another.
    if (why !== 'retryable') wish(chat, { title });
    if (why === 'conversation_in_project') void conversations.load();
    return refused(why, done);
  }
  wish(chat, { title });
  asks.drop(`promote:${chat}`);
  await conversations.load();
  projectChanged();
  if (isStillHere()) route.openPlace('projects', done.project.projectId);
  return null;
}

/** Asks on the message field how the project is to be called. */
export function askForProject(chat: string): void {
  const id = `promote:${chat}`;
  const label = conversations.get().list?.find(one => one.id === chat)?.label ?? '';
  if (!wishes.get()[chat]) wish(chat, { title: label });
  asks.put({
    id,
    of: whileAsked(id),
    chat,
    since: Date.now(),
    question: cloudWords.promote,
    about: cloudWords.promoteAbout,
    Fields: Name,
    choices: [
      { verb: cloudWords.create, kind: 'primary', run: () => promote(chat) },
      {
        verb: cloudWords.cancel,
        run: async () => {
          asks.drop(id);
          return null;
        },
      },
    ],
  });
}
