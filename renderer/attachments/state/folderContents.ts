/** What of each folder in the message field goes along, and what stays behind. It is known as long as the page stands. */
import type { FolderSkipReason } from '../../../window-contract/requests/attachments.ts';
import { createStore } from '../../state/createStore.ts';
import type { FileTrouble } from './chosenFiles.ts';

export interface LeftOutFile {
  path: string;
  trouble: FileTrouble | { code: FolderSkipReason };
}
export interface FolderContents {
  /** Where it lies. */
  path: string;
  left: readonly LeftOutFile[];
  /** There is more in it than was looked through. */
  isCut: boolean;
}

const HELD = 20;
/** By the folder's id. */
export const folderContents = createStore<ReadonlyMap<string, FolderContents>>(new Map());

export const holdContents = (id: string, contents: FolderContents): void =>
  folderContents.set(all => new Map([...all, [id, contents] as const].slice(-HELD)));
export const contentsOf = (id: string): FolderContents | undefined => folderContents.get().get(id);
