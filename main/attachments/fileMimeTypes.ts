/** The types of files on this computer, by their extension alone. */
import { extname } from 'node:path';

const UNKNOWN = 'application/octet-stream';
const OFFICE = 'application/vnd.openxmlformats-officedocument';

const IMAGES: Readonly<Record<string, string>> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.jfif': 'image/jpeg',
  '.pjpeg': 'image/jpeg',
  '.pjp': 'image/jpeg',
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
};
const FILES: Readonly<Record<string, string>> = {
  ...IMAGES,
  '.txt': 'text/plain',
  '.md': 'text/markdown',
  '.json': 'application/json',
  '.html': 'text/html',
  '.htm': 'text/html',
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.cjs': 'text/javascript',
  '.ts': 'text/typescript',
  '.tsx': 'text/typescript',
  '.jsx': 'text/jsx',
  '.py': 'text/x-python',
  '.csv': 'text/csv',
  '.pdf': 'application/pdf',
  '.pptx': `${OFFICE}.presentationml.presentation`,
  '.ppt': 'application/vnd.ms-powerpoint',
  '.docx': `${OFFICE}.wordprocessingml.document`,
  '.doc': 'application/msword',
  '.xlsx': `${OFFICE}.spreadsheetml.sheet`,
  '.xls': 'application/vnd.ms-excel',
  '.mp4': 'video/mp4',
  '.m4v': 'video/x-m4v',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.flac': 'audio/flac',
};

const typeIn = (table: Readonly<Record<string, string>>) => (path: string) =>
  table[extname(path).toLowerCase()] ?? UNKNOWN;

export const mimeTypeFromPath = typeIn(FILES);
/** @public */
export const localImageMimeType = typeIn(IMAGES);
