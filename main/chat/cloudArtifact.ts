/** An artifact that a run made, as the window lists it. Core has named its fields in several ways. */
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import type { CloudArtifact } from '../../window-contract/requests/chat.ts';

/** The first of these that holds text or a number, as text. */
export function readObjectString(record: unknown, ...keys: string[]): string {
  if (!isRecord(record)) return '';
  for (const key of keys) {
    const value = own(record, key);
    if (typeof value === 'string' && value.trim() !== '') return value.trim();
    if (typeof value === 'number' && Number.isFinite(value)) return String(value);
  }
  return '';
}

const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {});
const timeOf = (record: JsonRecord, ...keys: string[]) => Date.parse(readObjectString(record, ...keys)) || 0;
const numberOf = (value: unknown, fallback: number) => {
  const number = Number(value);
  return Number.isFinite(number) ? number : fallback;
};

/** Null for an entry without an id. */
export function normalizeDesktopCloudArtifact(
  value: unknown,
  sessionId: string,
  now: number = Date.now(),
): CloudArtifact | null {
  const entry = recordOf(value);
  const manifest = recordOf(own(entry, 'manifest') ?? own(entry, 'artifact') ?? entry);
  const of = (...keys: string[]) => readObjectString(manifest, ...keys);
  const id = of('artifactId', 'artifact_id', 'id');
  if (id === '') return null;

  const files = Array.isArray(manifest['files']) ? manifest['files'].map(recordOf) : [];
  const [firstFile = {}] = files;
  const firstPath = readObjectString(firstFile, 'path');
  const converted = recordOf(recordOf(manifest['metadata'])['convertedPreview']);
  const previewKeys = ['previewEntrypoint', 'preview_entrypoint'];
  const previewEntrypoint = of(...previewKeys) || readObjectString(converted, ...previewKeys);
  const entrypoint = of('entrypoint', 'entry_point', 'path', 'relativePath', 'relative_path') || firstPath;
  const activePreviewPath =
    of('activePreviewPath', 'active_preview_path', 'previewPath', 'preview_path') ||
    entrypoint ||
    previewEntrypoint ||
    firstPath;
  const relativePath = previewEntrypoint || activePreviewPath || firstPath || entrypoint;

  const previewFile = previewEntrypoint
    ? (files.find(file => readObjectString(file, 'path') === previewEntrypoint) ?? firstFile)
    : firstFile;
  const mimeKeys = ['mimeType', 'mime_type'];
  const mimeType =
    readObjectString(previewFile, ...mimeKeys) || readObjectString(firstFile, ...mimeKeys) || of(...mimeKeys);
  const cloudKind = of('kind');
  const previewUrl = of('previewUrl', 'preview_url');
  const downloadUrl = of('downloadUrl', 'download_url');
  const createdAt = timeOf(manifest, 'createdAt', 'created_at') || now;
  const version = numberOf(manifest['currentVersion'] || manifest['version'] || 1, 1);

  return {
    id,
    sessionId: of('sessionId', 'session_id', 'conversationId', 'conversation_id') || sessionId,
    messageId: of('messageId', 'message_id'),
    kind: kindOf(cloudKind, mimeType, relativePath),
    ...(cloudKind && { cloudKind }),
    title: of('title') || relativePath || 'Generated artifact',
    fileName: relativePath.split('/').at(-1) || relativePath,
    relativePath,
    ...(entrypoint && { entrypoint }),
    ...(previewEntrypoint && { previewEntrypoint }),
    ...(activePreviewPath && { activePreviewPath }),
    absolutePath: downloadUrl || previewUrl,
    fileUrl: previewUrl || downloadUrl,
    ...(previewUrl && { previewUrl }),
    ...(downloadUrl && { downloadUrl }),
    mimeType,
    size: numberOf(firstFile['size'] || manifest['size'] || 0, 0),
    createdAt,
    updatedAt: timeOf(manifest, 'updatedAt', 'updated_at') || createdAt,
    source: 'chat',
    version,
    currentVersion: version,
    manifest,
  };
}

function kindOf(cloudKind: string, mimeType: string, path: string): CloudArtifact['kind'] {
  if (cloudKind === 'html' || mimeType === 'text/html' || /\.html?$/i.test(path)) return 'html';
  const isImage = cloudKind === 'image' || mimeType.startsWith('image/') || /\.(?:png|jpe?g|gif|webp|svg)$/i.test(path);
  return isImage ? 'image' : 'file';
}
