import { type DragEvent, useState } from 'react';
import { takeGiven } from './Attachments.tsx';

const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files');

/** Files dropped anywhere on a chat come along with its message, and the field shows where they will go. */
export function useFileDrop(chatId: string) {
  const [isOver, setOver] = useState(false);
  return {
    'data-drop': isOver || undefined,
    onDragOver(event: DragEvent) {
      if (!hasFiles(event)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
      setOver(true);
    },
    onDragLeave(event: DragEvent) {
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false);
    },
    onDrop(event: DragEvent) {
      setOver(false);
      // A file that nobody takes is not opened in the place of the page either.
      if (takeGiven(event.dataTransfer, chatId, 'drop') || hasFiles(event)) event.preventDefault();
    },
  };
}
