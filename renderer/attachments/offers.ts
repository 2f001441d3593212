import { lazy } from 'react';
import { record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { FileIcon, FolderIcon, ImageIcon, PlayIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { closeMedia } from '../viewers/shownMedia.ts';
import { closePicture } from '../viewers/shownPicture.ts';
import { attachmentWords, startWords, waitingWords } from './attachmentWords.ts';
import { HandlingNote } from './DocumentChips.tsx';
import { FileChips } from './FileChips.tsx';
import { givenFiles } from './givenFiles.ts';
import { attachedMediaOf, attachedMediaView } from './state/attachedMedia.ts';
import { attachedPictureOf, attachedPictureView } from './state/attachedPicture.ts';
import { attachDocuments, isStrictLocal, pickDocuments } from './state/localDocuments.ts';
import { chosenFiles } from './state/stores.ts';
import { writtenPictureOf, writtenPictureView } from './state/writtenPictures.ts';

let input: HTMLInputElement | null = null;

/** Opens the system's box for files. */
function chooseFiles(chat: string) {
  input?.remove();
  const chosen = Object.assign(document.createElement('input'), { type: 'file', multiple: true, hidden: true });
  chosen.addEventListener('change', () => void chosenFiles.add(chat, [...(chosen.files ?? [])]));
  document.body.append(chosen);
  input = chosen;
  chosen.click();
}

const loadFolders = () => import('./state/folders.ts');

/** Where the paths lead to nothing that can come along, they are what was meant to be written. */
async function takePaths(paths: string, isTaken: () => Promise<boolean>) {
  const field = document.activeElement;
  if (await isTaken()) return;
  if (field instanceof HTMLElement) field.focus();
  // Undone like anything else that was typed.
  document.execCommand('insertText', false, paths);
}

const readTitle = record({ name: text() });

/** Its files are in the field like all others. */
const NOTHING = {
  count: () => 0,
  move() {},
  shown: () => [],
  leave: async () => [],
  sent() {},
  giveBack() {},
  settle() {},
};

const choose = (chat: string) => (isStrictLocal(chat) ? void pickDocuments(chat) : chooseFiles(chat));

export const offers: Offers = {
  starts: [
    {
      id: 'files',
      icon: FileIcon,
      words: startWords.files,
      about: () => startWords.dropThem,
      run: choose,
    },
  ],
  views: [
    {
      kind: 'attachmentPicture',
      icon: ImageIcon,
      wish: 560,
      title: ref => attachedPictureOf(ref)?.name || attachmentWords.uploadedFile,
      Body: lazy(() => import('./AttachmentPicture.tsx')),
      close(ref) {
        const picture = attachedPictureOf(ref);
        if (picture) closePicture(attachedPictureView(picture.attachmentId));
      },
    },
    {
      kind: 'writtenPicture',
      icon: ImageIcon,
      wish: 560,
      title: ref => writtenPictureOf(ref)?.name ?? attachmentWords.uploadedFile,
      Body: lazy(() => import('./WrittenPicture.tsx')),
      close(ref) {
        const picture = writtenPictureOf(ref);
        if (picture) closePicture(writtenPictureView(picture));
      },
    },
    {
      kind: 'attachmentMedia',
      icon: PlayIcon,
      wish: 560,
      title: ref => attachedMediaOf(ref)?.name || attachmentWords.uploadedFile,
      Body: lazy(() => import('./AttachmentMedia.tsx')),
      close(ref) {
        const media = attachedMediaOf(ref);
        if (media) closeMedia(attachedMediaView(media.attachmentId));
      },
    },
    {
      kind: 'localDocument',
      icon: FileIcon,
      wish: 560,
      title: ref => readTitle(ref)?.name ?? attachmentWords.localDocument,
      Body: lazy(() => import('./LocalDocument.tsx')),
    },
  ],
  attachments: [
    {
      id: 'files',
      icon: FileIcon,
      words: attachmentWords.files,
      choose,
      take(given, chat, how) {
        const { files, folders, paths } = givenFiles(given);
        if (isStrictLocal(chat)) {
          const add = () => attachDocuments(chat, how, files, folders);
          if (files.length + folders.length > 0) void add();
          else if (paths === null || how === 'drop') return false;
          else void takePaths(paths, add);
          return true;
        }
        if (files.length > 0) void chosenFiles.add(chat, files);
        for (const folder of folders) void loadFolders().then(({ addDroppedFolder }) => addDroppedFolder(chat, folder));
        if (paths !== null) void takePaths(paths, async () => (await loadFolders()).addPastedPaths(chat));
        return files.length + folders.length > 0 || paths !== null;
      },
      Chips: FileChips,
      Note: HandlingNote,
      count: chosenFiles.count,
      waits(chat) {
        const going = chosenFiles.going(chat);
        if (going.length === 0) return null;
        if (going.length > 1) return waitingWords.several;
        return going[0]!.isVideo ? waitingWords.video : waitingWords.one;
      },
      stops: chat => (chosenFiles.unsettled(chat).length > 0 ? waitingWords.settle : null),
      move: chosenFiles.move,
      shown: chosenFiles.shown,
      leave: chosenFiles.take,
      sent: chosenFiles.sent,
      giveBack: chosenFiles.giveBack,
      settle: chosenFiles.settle,
      watch: chosenFiles.subscribe,
    },
    {
      id: 'folder',
      icon: FolderIcon,
      words: attachmentWords.folder,
      choose: chat => void loadFolders().then(({ chooseFolder }) => chooseFolder(chat)),
      Chips: () => null,
      ...NOTHING,
    },
  ],
};
