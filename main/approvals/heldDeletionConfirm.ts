/** The question before files go that a command has deleted and the Local Runner still holds back. */
import { cut } from '../../shared/reading/values.ts';
import { onOneLine } from '../../shared/shownText.ts';
import {
  confirmNatively,
  type NativeConfirmOutcome,
  type PersonAsked,
  warningBox,
} from '../shared/native/personAsked.ts';

export const SHOWN_PATHS = 8;
const PATH_CHARS = 160;
const FOLDER_CHARS = 120;

export interface HeldDeletion {
  /** How many files the command deleted. */
  count: number;
  /** The Runner's list of them. */
  paths: readonly string[];
  folder: string | null;
}

const WORDS = {
  zh: {
    title: 'VeskBrell — 确认删除',
    buttons: ['取消', '删除这些文件'],
    message: (count: number) => `删除命令删掉的 ${count} 个文件？`,
    folder: '文件夹',
    more: (count: number) => `……另外 ${count} 个`,
    note: '这些文件目前仍在原处。确认后才会删除；删除记在这次运行的改动里，可在「改动与撤销」中撤销。完整清单见应用内。',
  },
  en: {
    title: 'VeskBrell — confirm deletion',
    buttons: ['Cancel', 'Delete these files'],
    message: (count: number) => `Delete the ${count} files the command removed?`,
    folder: 'Folder',
    more: (count: number) => `…and ${count} more`,
    note: 'The files are still in place. They are deleted only when you confirm; the deletion is recorded in this run’s changes and can be undone from “Changes and undo”. The complete list is in the app.',
  },
};

function shortened(text: string, max: number): string {
  const line = onOneLine(text);
  return line.length > max ? `${cut(line, max - 1)}…` : line;
}

export function heldDeletionDialogOptions({ count, paths, folder }: HeldDeletion, locale: string) {
  const words = WORDS[/^zh/i.test(locale) ? 'zh' : 'en'];
  const total = Math.max(count, paths.length);
  const shown = paths.slice(0, SHOWN_PATHS);
  const more = total - shown.length;
  const detail = [
    ...(folder === null ? [] : [`${words.folder}: ${shortened(folder, FOLDER_CHARS)}`, '']),
    ...shown.map(path => `• ${shortened(path, PATH_CHARS)}`),
    ...(more > 0 ? [words.more(more)] : []),
    '',
    words.note,
  ].join('\n');
  return warningBox({ title: words.title, message: words.message(total), detail, buttons: words.buttons });
}

export const createHeldDeletionConfirmer =
  (person: PersonAsked, locale: () => string) =>
  (deletion: HeldDeletion): Promise<NativeConfirmOutcome> =>
    confirmNatively(person, 'Held deletion confirmation refused', heldDeletionDialogOptions(deletion, locale()));
