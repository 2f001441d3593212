import { FileIcon } from '../design/icons.tsx';
import type { Offers } from '../page/slots.ts';
import { attachmentWords, waitsFor } from './attachmentWords.ts';
import { FileChips } from './FileChips.tsx';
import { givenFiles } from './givenFiles.ts';
import { chosenFiles } from './state/stores.ts';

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

export const offers: Offers = {
  attachments: [
    {
      id: 'files',
      icon: FileIcon,
      words: attachmentWords.files,
      choose: chooseFiles,
      take(given, chat) {
        const files = givenFiles(given);
        if (files.length > 0) void chosenFiles.add(chat, files);
        return files.length > 0;
      },
      Chips: FileChips,
      count: chosenFiles.count,
      waits(chat) {
        const going = chosenFiles.going(chat);
        if (going.length === 0) return null;
        if (going.length > 1) return waitsFor.several;
        return going[0]!.isVideo ? waitsFor.video : waitsFor.one;
      },
      stops: chat => (chosenFiles.unsettled(chat).length > 0 ? waitsFor.settle : null),
      move: chosenFiles.move,
      shown: chosenFiles.shown,
      leave: chosenFiles.take,
      sent: chosenFiles.sent,
      giveBack: chosenFiles.giveBack,
      settle: chosenFiles.settle,
      watch: chosenFiles.subscribe,
    },
  ],
};
