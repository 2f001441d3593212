/**
 * The files that go along with a message, by the bag in which they lie. Small ones travel inside the message, the others go
 * to Core before it. A page that is loaded anew still has those that Core has; the others have to be added again.
 */
import { isAssistantAttachmentUploadStale } from '../../../core-adapter/attachments/uploadStaleness.ts';
import { encodeBase64 } from '../../../shared/base64.ts';
import type { Clock } from '../../../shared/clock.ts';
import { type JsonRecord, optional, type Read, readable, record } from '../../../shared/reading/read.ts';
import { bool, count, number, text } from '../../../shared/reading/values.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { type BagHolder, bagNamed, isBag } from '../../page/bags.ts';
import { ask, isRefusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import type { KeptValues } from '../../state/kept.ts';
import { createKeptByConversation } from '../../state/keptByConversation.ts';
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
  /** An earlier version kept the files by chat: this one had left the field with a message. */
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

interface HeldFile {
  chosen: ChosenFile;
  file: File;
}

export interface ChosenFilesOptions {
  api: Pick<WindowApi, 'on' | 'attachment'>;
  /** Where an earlier version kept them. */
  kept: Pick<KeptValues, 'read' | 'write'>;
  clock: Clock;
  holderOf(bag: string): BagHolder | null;
  /** Where the files lie that an earlier version kept for a chat. */
  bagFor(chat: string): string;
  makeId?: () => string;
}

/** As it went along with a message from another device. */
const readReturned = record({
  attachmentId: text(),
  name: text(undefined, 0),
  size: count,
  mimeType: text(undefined, 0),
  contentHash: optional(text()),
  uploadConversationId: text(),
});

const CHUNK_BYTES = 262_144;
/** More than a message of photos holds, and little beside what the page takes. */
const IN_MEMORY_MAX_BYTES = 128 * 1024 * 1024;
/** More that don't fit are told together. */
const TOLD_ONE_BY_ONE = 3;
/** The line broke: under the same key, Core goes on from what it has. */
const GOES_ON =
  /^(?:attachment_upload_network|attachment_upload_cancelled|assistant_attachment_upload_aborted|http_5\d\d)$/;

/** What Core has of it is of no use any more. */
const IS_OVER = /^(?:attachment_file_changed|assistant_attachment_upload_expired)$/;

const NOTHING_FITS: FileTrouble = { code: 'folder_empty' };
/** Why a file doesn't fit the limits, in contrast to what is wrong with it under any. */
const BY_LIMITS = /^(?:too_large|total_too_large|too_many|unsupported_type)$/;
const FOLDER_TYPE = 'inode/directory';
const typeOf = (mimeType: string) =>
  mimeType === FOLDER_TYPE ? 'folder' : mimeType.startsWith('image/') ? 'image' : 'file';
/** Whether its chip says to add it again. */
const isAsked = ({ state, trouble }: ChosenFile) =>
  state === 'lost' || (state === 'failed' && trouble?.code === 'unreadable');
const isFolded = ({ state }: ChosenFile) => state === 'unfit';
const goesAlong = ({ state }: ChosenFile) => state !== 'unfit';

export type ChosenFiles = ReturnType<typeof createChosenFiles>;

export function createChosenFiles(options: ChosenFilesOptions) {
  const { api, kept, clock, holderOf, bagFor, makeId = () => crypto.randomUUID() } = options;
  const store = createStore<ReadonlyMap<string, readonly ChosenFile[]>>(new Map());
  /** What the page holds of them, as long as it lives. */
  const contents = new Map<string, File>();
  /** Those of them that no longer depend on the disk. */
  const copies = new WeakSet<File>();
  /** Those that the page before has handed over. */
  const handedOver = new Map<string, ChosenFile>();
  /** The names under which they go up. */
  const uploadKeys = new Map<string, string>();
  const uploads = new Map<string, Promise<void>>();
  /** Things that were given to a bag and are looked at still, each with what is known of its files by now. */
  const coming = new Map<string, readonly (readonly KeptFile[])[]>();
  const comingTo = (bag: string) => coming.get(bag) ?? [];

  const all = (bag: string): readonly ChosenFile[] => store.get().get(bag) ?? [];
  function put(bag: string, files: readonly ChosenFile[]) {
    store.set(held => {
      const next = new Map(held);
      if (files.length > 0) next.set(bag, files);
      else next.delete(bag);
      return next;
    });
  }
  const bagOf = (id: string) => [...store.get()].find(([, files]) => files.some(file => file.id === id))?.[0];
  function replace(id: string, step: (file: ChosenFile) => ChosenFile) {
    const bag = bagOf(id);
    if (bag === undefined) return;
    put(
      bag,
      all(bag).map(file => (file.id === id ? step(file) : file)),
    );
  }
  const change = (id: string, changes: Partial<ChosenFile>) => replace(id, file => ({ ...file, ...changes }));
  const find = (id: string) => [...store.get().values()].flat().find(file => file.id === id);
  const forget = (files: readonly ChosenFile[]) => {
    for (const { id } of files) {
      contents.delete(id);
      uploadKeys.delete(id);
    }
  };
  /** All bags of the message that has this one. */
  const bagsWith = (bag: string): readonly string[] => holderOf(bag)?.bags ?? [bag];
  const allWith = (bag: string): readonly ChosenFile[] => bagsWith(bag).flatMap(all);

  async function push(key: string, file: File): Promise<void> {
    for (let at = 0; ; at += CHUNK_BYTES) {
      const bytes = new Uint8Array(await file.slice(at, at + CHUNK_BYTES).arrayBuffer());
      const isLast = at + CHUNK_BYTES >= file.size;
      const answer = await api.attachment.uploadChunk(key, bytes, isLast);
      if (!answer.ok || isLast) return;
    }
  }

  /** Brings one to Core. Only one loop pushes its bytes: it is `going` meanwhile. */
  function upload(id: string, conversationId: string): Promise<void> {
    const now = uploads.get(id) ?? uploadNow(id, conversationId).finally(() => uploads.delete(id));
    uploads.set(id, now);
    return now;
  }
  async function uploadNow(id: string, conversationId: string): Promise<void> {
    const chosen = find(id);
    const file = contents.get(id);
    if (!chosen) return;
    const { trouble: _, sentBytes: __, stored: ___, ...fresh } = chosen;
    if (!file) return replace(id, () => ({ ...fresh, state: 'lost', trouble: { code: 'lost' } }));
    const uploadKey = uploadKeys.get(id) ?? id;
    uploadKeys.set(id, uploadKey);
    replace(id, () => ({ ...fresh, state: 'going', sentBytes: 0 }));
    const { name: fileName, mimeType } = chosen;
    const asked = { uploadKey, conversationId, fileName, mimeType, stream: { size: file.size } };
    const outcome = ask(api.attachment.upload(asked));
    let isUnreadable = false;
    push(uploadKey, file).catch(() => {
      isUnreadable = true;
      void ask(api.attachment.cancelUpload(uploadKey));
    });
    const [ended, limits] = await Promise.all([outcome, ask(api.attachment.limits())]);
    if (!find(id)) return;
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

  /** Without those that have to be added again, and are now: read it where it is needed, since others may come meanwhile. */
  function standing(bag: string, isAgain: (lost: ChosenFile) => boolean) {
    const lost = allWith(bag).filter(file => isAsked(file) && isAgain(file));
    const gone = new Set(lost.map(({ id }) => id));
    const isLeft = ({ id }: ChosenFile) => !gone.has(id);
    return {
      lost,
      others: () => allWith(bag).filter(isLeft),
      /** What did not fit the last time has been read by now. */
      clear(isRead = false) {
        for (const one of bagsWith(bag)) {
          const left = all(one).filter(file => isLeft(file) && !(isRead && isFolded(file)));
          if (left.length < all(one).length) put(one, left);
        }
      },
    };
  }

  /** The message waits for what comes of it. */
  async function during<T>(bag: string, work: () => Promise<T>, files: readonly KeptFile[] = []): Promise<T> {
    const change = (all: readonly (readonly KeptFile[])[]) => {
      coming.set(bag, all);
      store.set(held => new Map(held));
    };
    change([...comingTo(bag), files]);
    try {
      return await work();
    } finally {
      change(comingTo(bag).filter(one => one !== files));
    }
  }

  /** One of which the run knows by itself, or one that can't go along. */
  function addFolder(bag: string, { name, ...of }: Pick<ChosenFile, 'name' | 'place' | 'trouble'>): void {
    const chosen = { id: makeId(), name, size: 0, mimeType: FOLDER_TYPE, kind: '', isVideo: false } as const;
    if (of.place && allWith(bag).some(({ place }) => place?.path === of.place?.path)) return;
    standing(bag, lost => lost.mimeType === FOLDER_TYPE && lost.name === name).clear();
    put(bag, [...all(bag), { ...chosen, ...of, state: of.trouble ? 'unfit' : 'here' }]);
  }

  /** Gives those whose content is not on its way yet. */
  async function addNow(
    bag: string,
    files: readonly File[],
    of: AddedFolder | undefined,
    origins: ReadonlyMap<File, Origin>,
  ): Promise<FittedFile[]> {
    const [known, { fitFiles }] = await Promise.all([ask(api.attachment.limits()), import('./fitting.ts')]);
    let answer = known;
    const isUnknown = () => !isRefusal(answer) && answer.source === 'fallback';
    const names = files.map(({ name }) => name);
    const { lost, others, clear } = standing(bag, ({ name, folder }) => {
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
    if (isUnknown() && fitted.some(({ chosen }) => isFolded(chosen))) {
      answer = await ask(api.attachment.limits({ force: true }));
      fitted = await fit(files);
    }
    // Nobody knows yet what fits: the person decides, and no message goes without it.
    if (isUnknown() && !of) {
      const trouble = { code: 'unchecked' };
      fitted = fitted.map(({ file, chosen }) => ({
        file,
        chosen: BY_LIMITS.test(chosen.trouble?.code ?? '') ? { ...chosen, state: 'lost', trouble } : chosen,
      }));
    }
    if (of) {
      const { folder, list } = of;
      const going = fitted.filter(({ chosen }) => !isFolded(chosen));
      const unfit = fitted.flatMap(({ file, chosen }) => (chosen.trouble ? [[file, chosen.trouble] as const] : []));
      const listed = await fit([list(new Map(unfit))], going);
      fitted = [...listed, ...going]
        .filter(({ chosen }) => going.length > 0 && !isFolded(chosen))
        .map(({ file, chosen }) => ({ file, chosen: { ...chosen, folder } }));
      if (fitted.length === 0) addFolder(bag, { name: folder.name, trouble: unfit[0]?.[1] ?? NOTHING_FITS });
    }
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
    clear(true);
    put(bag, [...all(bag), ...[...added, ...told].map(({ chosen }) => chosen), ...(folded ?? [])]);
    const { conversationId } = holderOf(bag) ?? {};
    const leavesNow = ({ chosen }: FittedFile) => chosen.transport === 'upload' && Boolean(conversationId);
    for (const one of added) if (leavesNow(one)) void upload(one.chosen.id, conversationId!);
    return added.filter(one => !leavesNow(one));
  }

  /** They go along as they were when they were added: many are written anew before their message leaves, or are gone by then. */
  async function takeIn(files: readonly HeldFile[]): Promise<void> {
    for (const { chosen, file } of files) {
      const inMemory = [...contents.values()].reduce((sum, one) => sum + (copies.has(one) ? one.size : 0), 0);
      if (inMemory + file.size > IN_MEMORY_MAX_BYTES) continue;
      try {
        const { name, type, lastModified } = file;
        const copy = new File([await file.arrayBuffer()], name, { type, lastModified });
        if (!contents.has(chosen.id)) continue;
        copies.add(copy);
        contents.set(chosen.id, copy);
      } catch {
        change(chosen.id, { state: 'failed', trouble: { code: 'unreadable' } });
      }
    }
  }

  function back({ message: _, ...file }: KeptFile): ChosenFile {
    if (file.stored) return { ...file, state: 'stored' };
    return handedOver.get(file.id) ?? { ...file, state: 'lost', trouble: { code: 'lost' } };
  }
  /** As the page before named it, or as the message brought it that was written elsewhere. */
  function returned(one: unknown): ChosenFile[] {
    const left = readKept(one);
    const sent = left ? undefined : readReturned(one);
    if (!sent) return left ? [back(left)] : [];
    const { attachmentId, contentHash, uploadConversationId: conversationId, ...file } = sent;
    const isThere = contentHash !== undefined;
    const stored = isThere && { attachmentId, contentHash, conversationId, completedAt: clock.now(), ttlSeconds: 0 };
    return [back({ ...file, id: attachmentId, kind: '', isVideo: false, ...(stored && { stored }) })];
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    /** With those that don't fit. */
    of: all,
    /** How many go along with the message that has this bag. */
    countWith: (bag: string): number => allWith(bag).filter(goesAlong).length,
    allWith,
    count: (bag: string): number => all(bag).filter(goesAlong).length + comingTo(bag).length,
    /** Something that was given is still looked at, or goes up. */
    isComing: (bag: string): boolean => comingTo(bag).length > 0 || all(bag).some(({ state }) => state === 'going'),
    contentOf: (id: string): File | undefined => contents.get(id),
    /** Wherever it is shown: in the field, or in the message that it left with. */
    goingUp(id: string): ChosenFile | null {
      const file = find(id);
      return file?.state === 'going' ? file : null;
    },

    during,
    /** The message has come back: from elsewhere, and Core has its files, or from the page before, which named them. */
    takeReturned(bag: string, files: readonly unknown[]): void {
      const known = new Set(all(bag).map(({ id }) => id));
      const news = files.flatMap(returned).filter(({ id }) => !known.has(id));
      if (news.length > 0) put(bag, [...all(bag), ...news]);
    },
    /** For the next page. What is looked at still counts, too. */
    kept: (bag: string): { id: string; about: JsonRecord }[] =>
      [...all(bag).filter(goesAlong), ...comingTo(bag).flat()].flatMap(file => {
        const about = readKept(file);
        return about ? { id: file.id, about: { ...about } } : [];
      }),
    /** Of a folder only those that fit are shown: its chip says how many. */
    add: async (
      bag: string,
      files: readonly File[],
      of?: AddedFolder,
      origins: ReadonlyMap<File, Origin> = new Map(),
    ): Promise<void> => {
      // A page that ends before Core has said what fits still knows what was given.
      const known = { kind: '', isVideo: false, ...(of && { folder: of.folder }) };
      const given = files.map(({ name, size, type: mimeType }) => ({ id: makeId(), name, size, mimeType, ...known }));
      if (files.length === 0) return;
      const added = await during(bag, () => addNow(bag, files, of, origins), given);
      await during(bag, () => takeIn(added));
    },
    addFolder,
    /** By its id, or all of a folder by that of the folder. */
    remove(id: string): void {
      const { dedupKey } = find(id) ?? {};
      const isAgain = (file: ChosenFile) =>
        file.id !== id && file.dedupKey === dedupKey && file.trouble?.code === 'duplicate' && !file.many;
      // Added twice, one of the two stays: the one that goes along.
      const again = dedupKey === undefined ? undefined : allWith(bagOf(id)!).find(isAgain);
      const goes = again?.id ?? id;
      const isGone = (file: ChosenFile) => file.id === goes || file.folder?.id === goes;
      for (const [bag, files] of store.get()) {
        const gone = files.filter(isGone);
        if (gone.length === 0) continue;
        for (const file of gone) {
          if (file.state === 'going') void ask(api.attachment.cancelUpload(uploadKeys.get(file.id) ?? file.id));
        }
        forget(gone);
        put(
          bag,
          files.filter(file => !isGone(file)),
        );
      }
    },
    retry(id: string): void {
      const { conversationId } = holderOf(bagOf(id) ?? '') ?? {};
      if (find(id)?.transport === 'upload' && conversationId) void upload(id, conversationId);
      else replace(id, ({ trouble: _, ...fresh }) => ({ ...fresh, state: 'here' }));
    },
    /** As the message shows them until Core has it. */
    shown: (bag: string): object[] =>
      all(bag)
        .filter(goesAlong)
        .map(({ id, name, mimeType, size }) => ({ id, name, mimeType, size, type: typeOf(mimeType) })),

    /** Those that the person has to look at first. */
    unsettled: (bag: string): ChosenFile[] => all(bag).filter(({ state }) => state === 'failed' || state === 'lost'),

    /** Takes to Core what has to be there before its message. What fails says so itself. */
    async bring(bag: string, conversationId: string): Promise<void> {
      const toGo = all(bag).filter(file => {
        const hasToGo = file.transport === 'upload' && !file.stored;
        return goesAlong(file) && (hasToGo || isStale(file, conversationId));
      });
      await Promise.all(toGo.map(({ id }) => upload(id, conversationId)));
    },
    /** What the message carries of it. Null when one of them can't go. */
    async given(bag: string): Promise<object[] | null> {
      const drafts: object[] = [];
      for (const file of all(bag).filter(goesAlong)) {
        const draft = await draftOf(file);
        if (!draft) return null;
        drafts.push(draft);
      }
      return drafts;
    },
    /** Core has the message. */
    drop(bag: string): void {
      forget(all(bag));
      put(bag, []);
    },

    /** An earlier version kept them apart from the drafts: what this account left then comes back. */
    enter(account: string): void {
      const earlier = createKeptByConversation({ name: 'files', read: readable(readKept), kept, clock });
      earlier.enter(account);
      for (const [place, files] of earlier.get()) {
        // A message has the bag that is named after it.
        for (const [message, left] of Map.groupBy(files, one => one.message)) {
          const bag = isBag(place) ? place : message ? bagNamed(message) : bagFor(place);
          put(bag, [...all(bag), ...left.map(back)]);
        }
        earlier.set(place, undefined);
      }
      earlier.flush();
    },
    /** Those whose content lies in this page alone, for the next one. */
    held: (): HeldFile[] =>
      [...store.get().values()].flat().flatMap(chosen => {
        const file = contents.get(chosen.id);
        return file ? [{ chosen, file }] : [];
      }),
    /** Those of the page before, which lie in their bags by now, or will in a moment. */
    takeBack(all: readonly HeldFile[]): void {
      for (const { chosen, file } of all) {
        const here: ChosenFile = chosen.state === 'going' ? { ...chosen, state: 'here' } : chosen;
        contents.set(chosen.id, file);
        handedOver.set(chosen.id, here);
        replace(chosen.id, () => here);
      }
      // Until then they lie on the disk.
      void takeIn(all);
    },

    start(): () => void {
      return api.on('attachment:uploadProgress', ({ uploadKey, sentBytes }) => {
        for (const [id, key] of uploadKeys) if (key === uploadKey) replace(id, file => ({ ...file, sentBytes }));
      });
    },
  };
}
