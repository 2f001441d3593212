/**
 * What Core reads for the user beside their chats: texts, files, pages of the web, and folders of notes.
 * `KNOWLEDGE_SOURCE_KINDS` and `KNOWLEDGE_TEXT_TYPES` are assumed.
 */
import { hexId } from '../ids.ts';

export const KNOWLEDGE_SOURCE_KINDS = ['text', 'file', 'attachment', 'url', 'vault', 'wiki'] as const;
export const KNOWLEDGE_TEXT_TYPES = [
  'text/plain',
  'text/markdown',
  'text/csv',
  'text/html',
  'application/json',
] as const;
/** A text may have so many bytes in UTF-8. */
export const KNOWLEDGE_TEXT_MAX_BYTES = 2 * 1024 * 1024;
/** A file that travels inside its request; larger ones are uploaded first. */
export const KNOWLEDGE_INLINE_MAX_BYTES = 8 * 1024 * 1024;
/** A piece of a source, as answers cite it. */
export const KNOWLEDGE_CHUNK_ID = /^[A-Za-z0-9_.:-]{1,200}$/;
export const KNOWLEDGE_SOURCE_ID = hexId('knowledge_source');
export const KNOWLEDGE_GRAPH_KINDS = [
  'conversation',
  'project',
  'note',
  'memory',
  'knowledge_source',
  'artifact',
] as const;
