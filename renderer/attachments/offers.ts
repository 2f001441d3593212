import { lazy } from 'react';
import { record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { withoutHidden } from '../../shared/shownText.ts';
import { outbox } from '../chat/state/stores.ts';
import { FileIcon, FolderIcon, ImageIcon, PlayIcon } from '../design/icons.tsx';
import { markPlace } from '../page/markPlace.ts';
import type { Offers } from '../page/slots.ts';
import { NEW_CHAT } from '../state/keptByConversation.ts';
import { closeMedia } from '../viewers/shownMedia.ts';
import { closePicture } from '../viewers/shownPicture.ts';
import { attachmentWords, startWords } from './attachmentWords.ts';
import { givenFiles } from './givenFiles.ts';
import { attachedMediaOf, attachedMediaView } from './state/attachedMedia.ts';
import { attachedPictureOf, attachedPictureView } from './state/attachedPicture.ts';
import {
  attachDocuments,
  isAttaching,
  isStrictLocal,
  localDocuments,
  pickDocuments,
  refusedIn,
} from './state/localDocuments.ts';
import { chosenFiles } from './state/stores.ts';
import { writtenPictureOf, writtenPictureView } from './state/writtenPictures.ts';

let input: HTMLInputElement | null = null;

/** Opens the system's box for files. */
function chooseFiles(chat: string) {
  input?.remove();
  const chosen = Object.assign(document.createElement('input'), { type: 'file', multiple: true, hidden: true });
  const bag = outbox.markField(chat);
  chosen.addEventListener('change', () => void chosenFiles.add(bag(), [...(chosen.files ?? [])]));
  document.body.append(chosen);
  input = chosen;
  chosen.click();
}

const loadFolders = () => import('./state/folders.ts');

/** Where the paths lead to nothing that can come along, they are what was meant to be written. */
async function takePaths(chat: string, paths: string, take: (bag: string) => Promise<boolean>) {
  const field = document.activeElement;
  const isStillHere = markPlace({ mayWrite: true });
  const bag = outbox.bagFor(chat);
  const words = withoutHidden(paths);
  await chosenFiles.during(bag, async () => {
    if (await take(bag)) return;
    if (!isStillHere() || !outbox.bagsOf(chat).includes(bag)) return outbox.addWords(bag, words);
    if (field instanceof HTMLElement) field.focus();
    // Undone like anything else that was typed.
    document.execCommand('insertText', false, words);
  });
}

const readTitle = record({ name: text() });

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
          else void takePaths(chat, paths, add);
          return true;
        }
        if (paths !== null) {
          void takePaths(chat, paths, async bag => (await loadFolders()).addPastedPaths(bag));
          return true;
        }
        if (files.length + folders.length === 0) return false;
        const bag = outbox.bagFor(chat);
        void chosenFiles.add(bag, files);
        for (const folder of folders) {
          void chosenFiles.during(bag, async () => (await loadFolders()).addDroppedFolder(bag, folder));
        }
        return true;
      },
      Chips: lazy(async () => ({ default: (await import('./FileChips.tsx')).FileChips })),
      Note: lazy(async () => ({ default: (await import('./DocumentChips.tsx')).HandlingNote })),
      of(bag) {
        const chat = outbox.holderOf(bag)?.conversationId ?? NEW_CHAT;
        return {
          count: chosenFiles.count(bag),
          waits: chosenFiles.isComing(bag) || isAttaching(chat),
          stops: chosenFiles.unsettled(bag).length > 0 ? attachmentWords.settle : null,
          misses: [
            ...chosenFiles.of(bag).flatMap(({ id, state }) => (state === 'unfit' ? id : [])),
            ...refusedIn(chat),
          ],
        };
      },
      shown: chosenFiles.shown,
      bring: chosenFiles.bring,
      given: chosenFiles.given,
      kept: chosenFiles.kept,
      drop: chosenFiles.drop,
      watch(changed) {
        const stops = [chosenFiles.subscribe(changed), localDocuments.subscribe(changed)];
        return () => stops.forEach(stop => void stop());
      },
    },
    {
      id: 'folder',
      icon: FolderIcon,
      words: attachmentWords.folder,
      choose(chat) {
        const bag = outbox.markField(chat);
        void loadFolders().then(({ chooseFolder }) => chooseFolder(bag));
      },
      Chips: () => null,
      // Its files are in the field like all others.
      of: () => ({ count: 0 }),
      drop() {},
    },
  ],
};
