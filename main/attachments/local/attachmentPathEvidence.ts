/** The folders that a person has shown to this process: picked in its own box, pasted, or allowed in a box of the system. */
import { isAbsolute, resolve } from 'node:path';
import { type Clock, steadyNow, systemClock } from '../../../shared/clock.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { type FolderIdentity, identityOf, isSameFolder } from '../../shared/files/folderIdentity.ts';
import {
  confirmNatively,
  type NativeConfirmOutcome,
  type PersonAsked,
  warningBox,
} from '../../shared/native/personAsked.ts';
import { formsOf } from './attachmentPathPolicy.ts';

const isPath = (path: unknown): path is string =>
  typeof path === 'string' && !path.includes('\0') && isAbsolute(path.trim());

export class AttachmentPathEvidence {
  readonly #chosen = new Set<string>();
  readonly #confirmedFolders = new Set<string>();

  noteChosen(...paths: unknown[]): void {
    for (const path of paths) if (isPath(path)) this.#chosen.add(resolve(path.trim()));
  }
  noteConfirmedFolder(folder: unknown): void {
    if (isPath(folder)) this.#confirmedFolders.add(resolve(folder.trim()));
  }
  folderHasEvidence(...candidates: unknown[]): boolean {
    return candidates.filter(isPath).some(path => {
      const form = resolve(path.trim());
      return this.#chosen.has(form) || this.#confirmedFolders.has(form);
    });
  }
  clear(): void {
    this.#chosen.clear();
    this.#confirmedFolders.clear();
  }
}

const FOLDER_CHARACTERS = 300;

export function attachmentFolderDialogOptions(folderDisplay: string, locale = 'en'): Electron.MessageBoxOptions {
  const folder = onOneLine(folderDisplay).slice(0, FOLDER_CHARACTERS);
  return warningBox(
    /^zh/i.test(locale)
      ? {
          title: '添加文件夹',
          message: '允许把这个文件夹加入对话？',
          detail: `文件夹：${folder}\n\nVeskBrell 会读取其中的文件，并随你的消息发送选中的文件。`,
          buttons: ['取消', '允许'],
        }
      : {
          title: 'Add a folder',
          message: 'Allow this folder in the chat?',
          detail: `Folder: ${folder}\n\nVeskBrell reads the files in it, and sends those that fit with your message.`,
          buttons: ['Cancel', 'Allow'],
        },
  );
}

const PATHS_LISTED = 6;
const PATH_CHARACTERS = 200;

/** `upload`: they go to Core. Otherwise they are read on this computer. */
export function attachmentPathsDialogOptions(
  display: readonly string[],
  purpose: string,
  locale = 'en',
): Electron.MessageBoxOptions {
  const more = display.length - PATHS_LISTED;
  const paths = display.slice(0, PATHS_LISTED).map(path => `• ${onOneLine(path).slice(0, PATH_CHARACTERS)}`);
  const list = [...paths, ...(more > 0 ? [`• … +${more}`] : [])].join('\n');
  const isUpload = purpose === 'upload';
  return warningBox(
    /^zh/i.test(locale)
      ? {
          title: '添加文件',
          message: '允许把这些文件加入对话？',
          detail: `${list}\n\n${isUpload ? '文件会随你的消息上传。' : '文件留在这台电脑上，只在这里读取。'}\n只允许你自己拖入的文件。`,
          buttons: ['取消', '允许'],
        }
      : {
          title: 'Add files',
          message: 'Allow these files in the chat?',
          detail: `${list}\n\n${isUpload ? 'They are uploaded with your message.' : 'They stay on this computer and are read here.'}\nAllow only files that you have dropped yourself.`,
          buttons: ['Cancel', 'Allow'],
        },
  );
}

export interface ConfirmerOptions {
  person: PersonAsked;
  locale(): string;
}

export const createAttachmentFolderConfirmer =
  ({ person, locale }: ConfirmerOptions) =>
  (folderDisplay: string): Promise<NativeConfirmOutcome> =>
    confirmNatively(person, 'Folder attachment refused', attachmentFolderDialogOptions(folderDisplay, locale()));

export const createAttachmentPathsConfirmer =
  ({ person, locale }: ConfirmerOptions) =>
  ({ display, purpose }: { display: readonly string[]; purpose: string }): Promise<NativeConfirmOutcome> =>
    confirmNatively(person, 'Pasted paths refused', attachmentPathsDialogOptions(display, purpose, locale()));

/** The folders that may be listed and read for now. A restart forgets all of them. */
export class AttachmentGrantRegistry {
  readonly maxEntries: number;
  readonly ttlMs: number;
  readonly #now: () => number;
  readonly #granted = new Map<string, { until: number; folder: FolderIdentity | null }>();

  constructor({ maxEntries = 256, ttlMs = 12 * 3_600_000, clock = systemClock as Pick<Clock, 'now'> } = {}) {
    this.maxEntries = maxEntries;
    this.ttlMs = ttlMs;
    this.#now = steadyNow(clock);
  }
  grant(candidate: unknown): void {
    if (!isPath(candidate)) return;
    for (const key of formsOf(candidate)) {
      this.#granted.delete(key);
      this.#granted.set(key, { until: this.#now() + this.ttlMs, folder: identityOf(key) });
    }
    for (const oldest of this.#granted.keys()) {
      if (this.#granted.size <= this.maxEntries) break;
      this.#granted.delete(oldest);
    }
  }
  has(candidate: unknown): boolean {
    if (!isPath(candidate)) return false;
    return (
      formsOf(candidate).filter(key => {
        const granted = this.#granted.get(key);
        if (granted === undefined) return false;
        // That of another drive is not the one that the person has shown.
        const now = granted.folder && identityOf(key);
        if (now && !isSameFolder(now, granted.folder!)) return false;
        if (granted.until > this.#now()) return true;
        this.#granted.delete(key);
        return false;
      }).length > 0
    );
  }
  clear(): void {
    this.#granted.clear();
  }
}
