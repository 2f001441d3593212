/**
 * The files that go along with the next message of each chat. Small ones travel inside the message, the others go to Core
 * before it. A page that is loaded anew still has those that Core has; the others have to be added again.
 */
import { isAssistantAttachmentUploadStale } from '../../../core-adapter/attachments/uploadStaleness.ts';
import { encodeBase64 } from '../../../shared/base64.ts';
import type { Clock } from '../../../shared/clock.ts';
import { optional, type Read, readable, record } from '../../../shared/reading/read.ts';
import { bool, count, number, text } from '../../../shared/reading/values.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import type { KeptValues } from '../../state/kept.ts';
import { createKeptByConversation, NEW_CHAT } from '../../state/keptByConversation.ts';
import type { FittedFile } from './fitting.ts';

export interface FileTrouble {
  code: string;
  maximum?: number;
  message?: string;
}

const readStored = record({
  attachmentId: text(),
  contentHash: text(),
  /** Where Core has it, and until when. */
  conversationId: text(),
  completedAt: number(0),
  ttlSeconds: number(0),
});

/** A folder whose files go along: one chip stands for all of them. */
const readFolder = record({
  id: text(),
  name: text(),
  /** How many files were found in it. */
  of: count,
});
export type ChosenFolder = Read<typeof readFolder>;

/** What `add` needs of a folder beside its files. */
export interface AddedFolder {
  folder: ChosenFolder;
  /** Goes along in front of them, and says what of the folder is there. It is told which of them don't fit. */
  list(unfit: ReadonlyMap<File, FileTrouble>): File;
}

/** Where a pasted file lies: the person sees it before it is sent. */
export interface Origin {
  path: string;
  /** As a person knows it. */
  shown: string;
}

const readKept = record({
  id: text(),
  name: text(undefined, 0),
  size: count,
  mimeType: text(undefined, 0),
  kind: text(undefined, 0),
  isVideo: bool,
  /** The same for the same file, as long as nobody writes it. */
  dedupKey: optional(text()),
  stored: optional(readStored),
  folder: optional(readFolder),
  /** The message with which it has left the field. */
  message: optional(text()),
});
type KeptFile = Read<typeof readKept>;

export interface ChosenFile extends KeptFile {
  readonly transport?: 'inline' | 'upload';
  /** `unfit` is only told, and never goes along. `failed` can be tried again, `lost` only be added again. */
  readonly state: 'here' | 'going' | 'stored' | 'unfit' | 'failed' | 'lost';
  readonly sentBytes?: number;
  readonly trouble?: FileTrouble;
  /** Of a folder in which the run itself works: nothing of it is sent. */
  readonly place?: { path: string; entryCount: number };
  readonly origin?: Origin;
  /** Stands for so many that don't fit for the same reason. */
  readonly many?: number;
}

export interface ChosenFilesOptions {
  api: Pick<WindowApi, 'on' | 'attachment'>;
  kept: Pick<KeptValues, 'read' | 'write'>;
  clock: Clock;
  makeId?: () => string;
}

const CHUNK_BYTES = 262_144;
/** More that don't fit are told together. */
const TOLD_ONE_BY_ONE = 3;
/** The line broke: under the same key, Core goes on from what it has. */
const GOES_ON =
  /^(?:attachment_upload_network|attachment_upload_cancelled|assistant_attachment_upload_aborted|http_5\d\d)$/;

/** What Core has of it is of no use any more. */
const IS_OVER = /^(?:attachment_file_changed|assistant_attachment_upload_expired)$/;

const NOTHING_FITS: FileTrouble = { code: 'folder_empty' };
const FOLDER_TYPE = 'inode/directory';
const typeOf = (mimeType: string) =>
  mimeType === FOLDER_TYPE ? 'folder' : mimeType.startsWith('image/') ? 'image' : 'file';
/** Whether its chip says to add it again. */
const isAsked = ({ state, trouble }: ChosenFile) =>
  state === 'lost' || (state === 'failed' && trouble?.code === 'unreadable');
const isFolded = ({ state }: ChosenFile) => state === 'unfit';
const goesAlong = ({ state, message }: ChosenFile) => state !== 'unfit' && message === undefined;

export type ChosenFiles = ReturnType<typeof createChosenFiles>;

export function createChosenFiles({ api, kept, clock, makeId = () => crypto.randomUUID() }: ChosenFilesOptions) {
  const store = createStore<ReadonlyMap<string, readonly ChosenFile[]>>(new Map());
  const remembered = createKeptByConversation({ name: 'files', read: readable(readKept), kept, clock });
  /** What the page holds of them, as long as it lives. */
  const contents = new Map<string, File>();
  /** The names under which they go up. */
  const uploadKeys = new Map<string, string>();
  const awaited = new Set<string>();
  let identity = 0;

  const all = (chat: string): readonly ChosenFile[] => store.get().get(chat) ?? [];
  function put(chat: string, files: readonly ChosenFile[]) {
    store.set(held => {
      const next = new Map(held);
      if (files.length > 0) next.set(chat, files);
      else next.delete(chat);
      return next;
    });
    const own = files.filter(({ state }) => state !== 'unfit');
    remembered.set(chat, own.length > 0 ? own : undefined);
  }
  /** Progress alone is nothing to remember. */
  function replace(id: string, step: (file: ChosenFile) => ChosenFile, isProgress = false) {
    for (const [chat, files] of store.get()) {
      if (!files.some(file => file.id === id)) continue;
      const changed = files.map(file => (file.id === id ? step(file) : file));
      if (isProgress) store.set(held => new Map(held).set(chat, changed));
      else put(chat, changed);
    }
  }
  const change = (id: string, changes: Partial<ChosenFile>) => replace(id, file => ({ ...file, ...changes }));
  const find = (id: string) => [...store.get().values()].flat().find(file => file.id === id);
  const forget = (files: readonly ChosenFile[]) => {
    for (const { id } of files) {
      contents.delete(id);
      uploadKeys.delete(id);
    }
  };

  async function push(key: string, file: File): Promise<void> {
    for (let at = 0; ; at += CHUNK_BYTES) {
      const bytes = new Uint8Array(await file.slice(at, at + CHUNK_BYTES).arrayBuffer());
      const isLast = at + CHUNK_BYTES >= file.size;
      const answer = await api.attachment.uploadChunk(key, bytes, isLast);
      if (!answer.ok || isLast) return;
    }
  }

  /** Brings one to Core. Only one loop pushes its bytes: it is `going` meanwhile. */
  async function upload(id: string, conversationId: string): Promise<void> {
    const chosen = find(id);
    const file = contents.get(id);
    if (!chosen || chosen.state === 'going') return;
    const { trouble: _, sentBytes: __, stored: ___, ...fresh } = chosen;
    if (!file) return replace(id, () => ({ ...fresh, state: 'lost', trouble: { code: 'lost' } }));
    const uploadKey = uploadKeys.get(id) ?? id;
    uploadKeys.set(id, uploadKey);
    replace(id, () => ({ ...fresh, state: 'going', sentBytes: 0 }));
    const by = identity;
    const { name: fileName, mimeType } = chosen;
    const asked = { uploadKey, conversationId, fileName, mimeType, stream: { size: file.size } };
    const outcome = ask(api.attachment.upload(asked));
    let isUnreadable = false;
    push(uploadKey, file).catch(() => {
      isUnreadable = true;
      void ask(api.attachment.cancelUpload(uploadKey));
    });
    const [ended, limits] = await Promise.all([outcome, ask(api.attachment.limits())]);
    if (by !== identity || !find(id)) return;
    if ('attachmentRef' in ended) {
      const ttlSeconds = isRefusal(limits) ? 0 : (limits.limits.upload?.ttlSeconds ?? 0);
      // Nothing waits for what is found in it.
      if (chosen.isVideo) void ask(api.attachment.probeVideo({ ...ended.attachmentRef, file }));
      const stored = { ...ended.attachmentRef, conversationId, completedAt: ended.completedAt, ttlSeconds };
      return change(id, { state: 'stored', stored });
    }
    const { error } = ended;
    const told = typeof error === 'object' ? error : { code: 'attachment_upload_network', message: error ?? '' };
    const limit = typeof error === 'object' ? error.limit : undefined;
    // Core may have much of a video already. Refused for the same reason once more, that is of no use.
    const mayGoOn = chosen.isVideo && !IS_OVER.test(told.code) && told.code !== chosen.trouble?.code;
    // Core answers the same key with what it has made of it, also where that was a failure.
    if (!GOES_ON.test(told.code) && !mayGoOn) uploadKeys.set(id, makeId());
    const trouble = { code: told.code, message: told.message, ...(limit && { maximum: limit.maximum }) };
    change(id, { state: 'failed', trouble: isUnreadable ? { code: 'unreadable' } : trouble });
  }

  const isStale = ({ stored }: ChosenFile, conversationId: string) =>
    stored !== undefined &&
    (stored.conversationId !== conversationId || isAssistantAttachmentUploadStale(stored, clock.now()));

  /** What the message carries of it. Null when it can't go, and its chip says why. */
  async function draftOf({ id }: ChosenFile): Promise<object | null> {
    const chosen = find(id);
    if (!chosen) return null;
    const { name, size, mimeType, kind, stored, isVideo } = chosen;
    const base = { id, name, type: typeOf(mimeType), mimeType, size, assistantAttachmentKind: kind };
    if (stored) {
      return {
        ...base,
        attachmentId: stored.attachmentId,
        contentHash: stored.contentHash,
        transport: 'upload',
        uploadCompletedAt: stored.completedAt,
        uploadTtlSeconds: stored.ttlSeconds,
        uploadConversationId: stored.conversationId,
      };
    }
    if (chosen.place) return { ...base, ...chosen.place };
    const file = contents.get(id);
    if (!file || chosen.transport !== 'inline' || isVideo) return null;
    try {
      return { ...base, transport: 'inline', base64: encodeBase64(new Uint8Array(await file.arrayBuffer())) };
    } catch {
      change(id, { state: 'failed', trouble: { code: 'unreadable' } });
      return null;
    }
  }

  function leave(chat: string, messageId: string, isGone: boolean) {
    const left = all(chat).filter(({ message }) => message === messageId);
    if (left.length === 0) return;
    if (isGone) forget(left);
    put(
      chat,
      all(chat).flatMap(file => {
        if (file.message !== messageId) return file;
        const { message: _, ...back } = file;
        return isGone ? [] : back;
      }),
    );
  }

  /** Without those that have to be added again, and are now: read it where it is needed, since others may come meanwhile. */
  function standing(chat: string, isAgain: (lost: ChosenFile) => boolean) {
    const lost = all(chat).filter(file => isAsked(file) && file.message === undefined && isAgain(file));
    const gone = new Set(lost.map(({ id }) => id));
    return { lost, others: () => all(chat).filter(({ id }) => !gone.has(id)) };
  }

  /** One of which the run knows by itself, or one that can't go along. */
  function addFolder(chat: string, { name, ...of }: Pick<ChosenFile, 'name' | 'place' | 'trouble'>): void {
    const chosen = { id: makeId(), name, size: 0, mimeType: FOLDER_TYPE, kind: '', isVideo: false } as const;
    const isTwice = of.place && all(chat).some(({ place }) => place?.path === of.place?.path);
    const { others } = standing(chat, lost => lost.mimeType === FOLDER_TYPE && lost.name === name);
    if (!isTwice) put(chat, [...others(), { ...chosen, ...of, state: of.trouble ? 'unfit' : 'here' }]);
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    /** Those in the field, with those that don't fit. */
    of: (chat: string): ChosenFile[] => all(chat).filter(({ message }) => message === undefined),
    /** How many go along. */
    count: (chat: string): number => all(chat).filter(goesAlong).length,
    contentOf: (id: string): File | undefined => contents.get(id),
    /** Wherever it is shown: in the field, or in the message that it left with. */
    goingUp(id: string): ChosenFile | null {
      const file = find(id);
      return file?.state === 'going' ? file : null;
    },

    /** Of a folder only those that fit are shown: its chip says how many. */
    async add(
      chat: string,
      files: readonly File[],
      of?: AddedFolder,
      origins: ReadonlyMap<File, Origin> = new Map(),
    ): Promise<void> {
      if (files.length === 0) return;
      const by = identity;
      const [answer, { fitFiles }] = await Promise.all([ask(api.attachment.limits()), import('./fitting.ts')]);
      if (by !== identity) return;
      const names = files.map(({ name }) => name);
      const { lost, others } = standing(chat, ({ name, folder }) => {
        if (of || folder) return folder !== undefined && folder.name === of?.folder.name;
        const at = names.indexOf(name);
        return at >= 0 && names.splice(at, 1).length > 0;
      });
      let fitted: FittedFile[] = [];
      const fit = async (some: readonly File[], beside: readonly FittedFile[] = []) =>
        isRefusal(answer)
          ? []
          : fitFiles([...others().filter(goesAlong), ...beside.map(one => one.chosen)], some, answer.limits, makeId);
      fitted = await fit(files);
      if (of) {
        const { folder, list } = of;
        const going = fitted.filter(({ chosen }) => !isFolded(chosen));
        const unfit = fitted.flatMap(({ file, chosen }) => (chosen.trouble ? [[file, chosen.trouble] as const] : []));
        const listed = await fit([list(new Map(unfit))], going);
        fitted = [...listed, ...going]
          .filter(({ chosen }) => going.length > 0 && !isFolded(chosen))
          .map(({ file, chosen }) => ({ file, chosen: { ...chosen, folder } }));
        if (fitted.length === 0) addFolder(chat, { name: folder.name, trouble: unfit[0]?.[1] ?? NOTHING_FITS });
      }
      if (by !== identity) return;
      const unfit = fitted.filter(({ chosen }) => isFolded(chosen));
      const told = unfit.slice(0, unfit.length > TOLD_ONE_BY_ONE + 1 ? TOLD_ONE_BY_ONE : unfit.length);
      const rest = unfit.slice(told.length);
      const added = fitted
        .filter(({ chosen }) => !isFolded(chosen))
        .map(({ file, chosen }) => {
          const origin = origins.get(file);
          // Under its old name, a video goes on from what Core has of it.
          const same = lost.find(one => one.isVideo && one.dedupKey === chosen.dedupKey);
          return { file, chosen: { ...chosen, ...(same && { id: same.id }), ...(origin && { origin }) } };
        });
      const folded = rest[0] && [{ ...rest[0].chosen, many: rest.length }];
      for (const { file, chosen } of added) contents.set(chosen.id, file);
      // What did not fit the last time has been read by now.
      const before = others().filter(file => !isFolded(file));
      put(chat, [...before, ...[...added, ...told].map(({ chosen }) => chosen), ...(folded ?? [])]);
      if (chat === NEW_CHAT) return;
      for (const { chosen } of added) if (chosen.transport === 'upload') void upload(chosen.id, chat);
    },
    addFolder,
    /** By its id, or all of a folder by that of the folder. */
    remove(chat: string, id: string): void {
      const isGone = (file: ChosenFile) => file.id === id || file.folder?.id === id;
      const gone = all(chat).filter(isGone);
      for (const file of gone) {
        if (file.state === 'going') void ask(api.attachment.cancelUpload(uploadKeys.get(file.id) ?? file.id));
      }
      forget(gone);
      put(
        chat,
        all(chat).filter(file => !isGone(file)),
      );
    },
    retry(chat: string, id: string): void {
      const chosen = find(id);
      if (chosen?.transport === 'upload' && chat !== NEW_CHAT) void upload(id, chat);
      else if (chosen) {
        const { trouble: _, ...fresh } = chosen;
        put(
          chat,
          all(chat).map(file => (file.id === id ? { ...fresh, state: 'here' } : file)),
        );
      }
    },
    /** As the message shows them until Core has it. */
    shown: (chat: string): object[] =>
      all(chat)
        .filter(goesAlong)
        .map(({ id, name, mimeType, size }) => ({ id, name, mimeType, size, type: typeOf(mimeType) })),
    /** The new chat has got its conversation. */
    move(from: string, to: string): void {
      const files = all(from);
      put(from, []);
      put(to, [...all(to), ...files]);
      // After a crash they are where their message is.
      remembered.flush();
    },

    /** Those that still go up, and those that the person has to look at first. */
    going: (chat: string): ChosenFile[] => all(chat).filter(file => goesAlong(file) && file.state === 'going'),
    unsettled: (chat: string): ChosenFile[] =>
      all(chat).filter(file => goesAlong(file) && (file.state === 'failed' || file.state === 'lost')),

    /** They leave the field with a message. Null when one of them can't go: then all stay. */
    async take(chat: string, messageId: string, signal: AbortSignal): Promise<object[] | null> {
      const leaving = all(chat).filter(goesAlong);
      awaited.add(messageId);
      put(
        chat,
        all(chat).map(file => (goesAlong(file) ? { ...file, message: messageId } : file)),
      );
      const stop = () => {
        for (const { id } of leaving) void ask(api.attachment.cancelUpload(uploadKeys.get(id) ?? id));
      };
      signal.addEventListener('abort', stop);
      await Promise.all(
        leaving.map(file => {
          const hasToGo = file.transport === 'upload' && !file.stored;
          return hasToGo || isStale(file, chat) ? upload(file.id, chat) : null;
        }),
      );
      signal.removeEventListener('abort', stop);
      const drafts: object[] = [];
      for (const file of leaving) {
        const draft = signal.aborted ? null : await draftOf(file);
        if (!draft) return null;
        drafts.push(draft);
      }
      return drafts;
    },
    /** Core has the message. */
    sent(chat: string, messageId: string): void {
      awaited.delete(messageId);
      leave(chat, messageId, true);
      put(
        chat,
        all(chat).filter(file => !isFolded(file)),
      );
    },
    /** It could not be sent. */
    giveBack(chat: string, messageId: string): void {
      awaited.delete(messageId);
      leave(chat, messageId, false);
    },
    /** Of messages that were on their way when the last page ended. */
    settle(chat: string, hasMessage: (messageId: string) => boolean): void {
      const left = new Set(all(chat).map(({ message }) => message));
      for (const id of left) if (id !== undefined && !awaited.has(id)) leave(chat, id, hasMessage(id));
    },

    /** What this account left comes back; there is nothing while nobody is signed in. */
    enter(account: string | null): void {
      identity++;
      contents.clear();
      uploadKeys.clear();
      awaited.clear();
      remembered.enter(account);
      const back = (file: KeptFile): ChosenFile =>
        file.stored ? { ...file, state: 'stored' } : { ...file, state: 'lost', trouble: { code: 'lost' } };
      store.set(new Map([...remembered.get()].map(([chat, files]) => [chat, files.map(back)])));
    },
    flush: remembered.flush,

    start(): () => void {
      return api.on('attachment:uploadProgress', ({ uploadKey, sentBytes }) => {
        for (const [id, key] of uploadKeys) if (key === uploadKey) replace(id, file => ({ ...file, sentBytes }), true);
      });
    },
  };
}
