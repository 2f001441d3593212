/** What this computer knows of files that it uploaded: Core tells little of them but their content. */
import { type Read, readable, record } from '../../shared/reading/read.ts';
import { count, text } from '../../shared/reading/values.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';

const KEY = 'attachments.uploaded';
const NEWEST = 1_000;

const readFact = record({ attachmentId: text(), fileName: text(), mimeType: text(), byteLength: count });
export type UploadedFile = Read<typeof readFact>;
const readFacts = readable(readFact);

export type UploadedFiles = ReturnType<typeof createUploadedFiles>;

export function createUploadedFiles(store: Pick<KeyValueStore, 'get' | 'set'>) {
  const all = () => readFacts(store.get(KEY)) ?? [];
  return {
    note({ attachmentId, fileName, mimeType, byteLength }: UploadedFile): void {
      const others = all().filter(file => file.attachmentId !== attachmentId);
      store.set(KEY, [...others, { attachmentId, fileName, mimeType, byteLength }].slice(-NEWEST));
    },
    of: (attachmentId: string): UploadedFile | null => all().find(file => file.attachmentId === attachmentId) ?? null,
  };
}
