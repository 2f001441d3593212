/** What happens to the documents of each chat, and those that its runs read on this computer. */
import type { ConversationDataHandlingNoticeKey } from '../../../core-contracts/attachments/dataHandling.ts';
import type { DeviceLocalFile, DeviceLocalFilesAnswer } from '../../../window-contract/requests/documents.ts';
import { api, ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';
import { conversations } from '../../state/stores.ts';

export interface LocalDocuments {
  readonly noticeKey: ConversationDataHandlingNoticeKey | null;
  readonly files: readonly DeviceLocalFile[];
  readonly refused: readonly { name: string; code: string }[];
  /** So many times something was given that is still looked at. */
  readonly coming: number;
}
const NOTHING: LocalDocuments = { noticeKey: null, files: [], refused: [], coming: 0 };

export const localDocuments = createStore<ReadonlyMap<string, LocalDocuments>>(new Map());
const of = (chat: string) => localDocuments.get().get(chat) ?? NOTHING;
const change = (chat: string, changes: Partial<LocalDocuments>) =>
  localDocuments.set(all => new Map(all).set(chat, { ...of(chat), ...changes }));

export const isAttaching = (chat: string): boolean => of(chat).coming > 0;
export const refusedIn = (chat: string): LocalDocuments['refused'] => of(chat).refused;
export const isStrictLocal = (chat: string): boolean => of(chat).noticeKey === 'strict_local';

/** Somebody looks at the chat. */
export async function openDocuments(chat: string): Promise<void> {
  if (chat === NEW_CHAT) return;
  const handling = ask(api.documentAttachment.dataHandling(chat));
  // Known here at once: by the time Core has answered, there may be others.
  const files = await ask(api.deviceLocal.list(chat));
  if (!isRefusal(files)) change(chat, { files });
  const answer = await handling;
  if (!isRefusal(answer)) change(chat, { noticeKey: answer.dataHandling.noticeKey });
}

/** A message that is sent meanwhile waits: its run is to find them. */
async function during<T>(chat: string, work: () => Promise<T>): Promise<T> {
  change(chat, { coming: of(chat).coming + 1 });
  try {
    return await work();
  } finally {
    change(chat, { coming: of(chat).coming - 1 });
  }
}

function taken(chat: string, answer: DeviceLocalFilesAnswer): void {
  if (isRefusal(answer)) {
    if (answer.code !== 'cancelled') change(chat, { refused: [{ name: '', code: answer.code ?? '' }] });
    return;
  }
  const known = new Set(answer.files.map(({ key }) => key));
  const files = [...of(chat).files.filter(({ key }) => !known.has(key)), ...answer.files];
  change(chat, { files, refused: answer.refused });
}

export const pickDocuments = (chat: string): Promise<void> =>
  during(chat, async () => taken(chat, await ask(api.deviceLocal.pick({ conversationId: chat }))));

/** False when there was no file at all: then the text is what was pasted. */
export const attachDocuments = (
  chat: string,
  source: 'drop' | 'paste',
  files: File[],
  folders: readonly File[],
): Promise<boolean> => during(chat, () => attachNow(chat, source, files, folders));
async function attachNow(
  chat: string,
  source: 'drop' | 'paste',
  files: File[],
  folders: readonly File[],
): Promise<boolean> {
  const ofFolders = folders.map(({ name }) => ({ name, code: 'device_local_format_unsupported' }));
  if (ofFolders.length > 0 && files.length === 0) {
    change(chat, { refused: ofFolders });
    return true;
  }
  const projectId = conversations.find(chat)?.projectId ?? undefined;
  const answer = await ask(api.deviceLocal.attach({ conversationId: chat, source, files, projectId }));
  const isText = isRefusal(answer) && /^(?:pasted_paths_none|paste_gesture_required)$/.test(answer.code ?? '');
  if (isText && files.length === 0) return false;
  taken(chat, isRefusal(answer) ? answer : { ...answer, refused: [...answer.refused, ...ofFolders] });
  return true;
}

export async function removeDocument(chat: string, key: string): Promise<void> {
  await ask(api.deviceLocal.remove({ conversationId: chat, key }));
  const files = await ask(api.deviceLocal.list(chat));
  if (!isRefusal(files)) change(chat, { files });
}

const GONE = /^device_local_(?:file_changed|file_missing|handle_unknown)$/;
/** It has to be added again. */
export const isGone = (refusal: Refusal | null): refusal is Refusal & { code: string } =>
  GONE.test(refusal?.code ?? '');

/** Its text, or what of it has to do with the words that are searched for. */
export async function readDocument(
  { chat, key, name }: { chat: string; key: string; name: string },
  query: string,
): Promise<{ text: string } | Refusal> {
  const op = query === '' ? 'read' : 'search';
  const answer = await ask(api.deviceLocal.query({ conversationId: chat, key, op, query }));
  const { files } = of(chat);
  if (isRefusal(answer) && isGone(answer) && files.some(file => file.key === key)) {
    change(chat, { files: files.filter(file => file.key !== key), refused: [{ name, code: answer.code }] });
  }
  return answer;
}

export const dismissRefusals = (chat: string): void => change(chat, { refused: [] });
