/** What can be done with an artifact, its entry among the versions, and the artifacts that a message carries. */
import {
  amount,
  compact,
  firstUsable,
  instant,
  isFilled,
  listOf,
  recordOf,
  words,
} from '../../shared/reading/loose.ts';
import { members } from '../../shared/reading/members.ts';
import { isRecord, type JsonRecord, own, where } from '../../shared/reading/read.ts';
import { cut } from '../../shared/reading/values.ts';
import {
  artifactExportFormatFromPath,
  bestArtifactPreviewPath,
  buildScopedArtifactDownloadPath,
  inferRuntimeArtifactKind,
  isOpenableArtifactAddress,
  sanitizeArtifactRelativePath,
} from './artifactPaths.ts';

const manifestOf = members({
  artifactId: 'artifactId id',
  version: firstUsable('version artifactVersion', amount),
  kind: 'kind',
  title: 'title entrypoint',
  messageId: 'messageId',
  entrypoint: 'entrypoint',
  previewEntrypoint: 'previewEntrypoint',
  /** Begins elsewhere than the preview route does. */
  exported: 'previewEntrypoint entrypoint activePreviewPath',
  downloadUrl: firstUsable('downloadUrl', where(words, isOpenableArtifactAddress)),
  createdAt: 'createdAt',
  updatedAt: 'updatedAt createdAt',
});

/** What the window offers for an artifact: to look at it, to save it, and to export a page. */
export function buildArtifactExportActions(manifest: unknown = {}) {
  const { artifactId, version, exported, ...it } = manifestOf(manifest);
  const kind = it.kind?.toLowerCase() ?? 'file';
  const previewUrl = bestArtifactPreviewPath(manifest);
  const downloadUrl = it.downloadUrl ?? buildScopedArtifactDownloadPath(manifest);
  const action = (id: string, label: string, does: 'preview' | 'download' | 'export', format: string, url: string) =>
    compact({ id, label, kind: does, format, url, method: 'GET' as const, version, artifactId });
  return [
    previewUrl &&
      action('preview', 'Preview', 'preview', artifactExportFormatFromPath(exported, kind, true), previewUrl),
    downloadUrl &&
      action('download', 'Download', 'download', artifactExportFormatFromPath(exported, kind), downloadUrl),
    downloadUrl && kind === 'html' && action('export-html', 'Export HTML', 'export', 'html', downloadUrl),
  ].filter(one => typeof one === 'object');
}

/** An artifact among its versions. */
export function buildArtifactVersionRecord(manifest: unknown = {}, current = true) {
  const it = manifestOf(manifest);
  const files = own(recordOf(manifest), 'files');
  return compact({
    type: 'artifact_preview.version_record' as const,
    artifactId: it.artifactId,
    version: it.version,
    current,
    title: cut(it.title ?? 'Generated artifact', 160),
    kind: cut(it.kind ?? 'file', 64),
    messageId: it.messageId,
    entrypoint: it.entrypoint ?? '',
    previewEntrypoint: it.previewEntrypoint,
    previewUrl: bestArtifactPreviewPath(manifest),
    downloadUrl: it.downloadUrl ?? buildScopedArtifactDownloadPath(manifest),
    fileCount: Array.isArray(files) ? files.length : 0,
    exportFormats: buildArtifactExportActions(manifest)
      .map(({ format }) => format)
      .filter(Boolean),
    createdAt: it.createdAt,
    updatedAt: it.updatedAt,
  });
}

export interface MessageArtifactOptions {
  now?: number | undefined;
  messageId?: string | undefined;
  sessionId?: string | undefined;
  source?: string | undefined;
}

const sentArtifact = members({
  id: 'id artifactId',
  sessionId: 'sessionId',
  messageId: 'messageId',
  title: 'title',
  fileName: 'fileName name',
  path: 'relativePath activePreviewPath previewEntrypoint entrypoint fileName path',
  absolutePath: 'absolutePath',
  fileUrl: 'fileUrl',
  mimeType: 'mimeType mime',
  size: firstUsable('size sizeBytes', amount),
  createdAt: firstUsable('createdAt', instant),
  updatedAt: firstUsable('updatedAt', instant),
  cloudKind: 'cloudKind kind type',
  entrypoint: 'entrypoint',
  previewEntrypoint: 'previewEntrypoint',
  activePreviewPath: 'activePreviewPath',
  previewUrl: 'previewUrl',
  downloadUrl: 'downloadUrl',
  version: firstUsable('version', amount),
  currentVersion: firstUsable('currentVersion', amount),
});

/**
 * An artifact that came with a message, with all its own members; null without an id. Its paths and addresses are
 * others' words: show them, and open one only when `isOpenableArtifactAddress` allows it.
 */
export function normalizeRuntimeMessageArtifact(artifact: unknown, options: MessageArtifactOptions = {}) {
  if (!isRecord(artifact)) return null;
  const got = sentArtifact(artifact);
  if (got.id === undefined) return null;
  const now = Number.isFinite(options.now) ? (options.now as number) : Date.now();
  const relativePath = sanitizeArtifactRelativePath(got.path);
  const mimeType = got.mimeType ?? '';
  const messageId = got.messageId ?? options.messageId ?? '';
  const manifest = own(artifact, 'manifest');
  return {
    ...artifact,
    id: got.id,
    sessionId: got.sessionId ?? (options.sessionId || messageId),
    messageId,
    kind: inferRuntimeArtifactKind(artifact, relativePath, mimeType),
    title: got.title ?? (relativePath || 'Generated artifact'),
    fileName: got.fileName ?? (relativePath.split('/').at(-1) || 'generated file'),
    relativePath,
    absolutePath: got.absolutePath ?? got.downloadUrl ?? got.previewUrl ?? '',
    fileUrl: got.fileUrl ?? got.previewUrl ?? got.downloadUrl ?? '',
    mimeType,
    size: got.size ?? 0,
    createdAt: got.createdAt ?? now,
    updatedAt: got.updatedAt ?? now,
    source: options.source || 'chat',
    raw: artifact,
    ...compact({
      cloudKind: got.cloudKind,
      entrypoint: got.entrypoint,
      previewEntrypoint: got.previewEntrypoint,
      activePreviewPath: got.activePreviewPath,
      previewUrl: got.previewUrl,
      downloadUrl: got.downloadUrl,
      version: got.version,
      currentVersion: got.currentVersion,
      manifest: isRecord(manifest) ? manifest : undefined,
    }),
  };
}
export type RuntimeMessageArtifact = NonNullable<ReturnType<typeof normalizeRuntimeMessageArtifact>>;

export function extractMessageArtifactManifestArray(message: unknown): JsonRecord[] {
  const holder = recordOf(message);
  const lists = [own(holder, 'artifactManifests'), own(holder, 'artifact_manifests')];
  return (lists.find(Array.isArray) ?? []).filter(isRecord);
}

const messageIdOf = firstUsable('id messageId', words);
const sessionIdOf = firstUsable('sessionId', words);

/** All readable artifacts of a message. */
export function extractMessageArtifactManifests(
  message: unknown,
  options: MessageArtifactOptions = {},
): RuntimeMessageArtifact[] {
  const holder = recordOf(message);
  const messageId = options.messageId || messageIdOf(holder);
  const sessionId = options.sessionId || (sessionIdOf(holder) ?? messageId);
  return listOf(artifact => normalizeRuntimeMessageArtifact(artifact, { ...options, messageId, sessionId }))(
    extractMessageArtifactManifestArray(message),
  );
}

const PATCH_MAX = 900;
const PATCH_KEY = /"(?:html|updated_html|updatedHtml|sourceText|targetText|summary)"\s*:/i;
const PATCH_HTML = /"html"\s*:\s*"\s*<\s*(?:!doctype|html|div|section|main)/i;

/** Whether a text is the material of an edit and no summary that a person would read. */
export function looksLikeRawLiveSurfacePatchText(value: unknown): boolean {
  const text = typeof value === 'string' ? value.trim() : (words(value) ?? '');
  return (
    text === '' ||
    text.length > PATCH_MAX ||
    text.includes('```') ||
    /<!doctype\s+html|<html[\s>]|<\/html>/i.test(text) ||
    (text.startsWith('{') && PATCH_KEY.test(text)) ||
    PATCH_HTML.test(text)
  );
}

const editedHtml = firstUsable('updatedHtml html', words);

/** Whether a tool's result replaces the page that is being looked at. */
export const isInPlaceArtifactPatchPayload = (value: unknown): boolean =>
  isFilled(value) && editedHtml(value) !== undefined;

/** The summary of an edit as a person may read it; the empty text when it holds the edit itself. */
export const cleanLiveSurfaceEditReceiptText = (value: unknown): string =>
  looksLikeRawLiveSurfacePatchText(value) ? '' : (words(value) ?? '').replace(/\s+/g, ' ');

const editSummary = firstUsable('summary message text', words);

export const liveSurfaceEditReceiptText = (value: unknown): string =>
  cleanLiveSurfaceEditReceiptText(isRecord(value) ? editSummary(value) : value) || 'Updated the page.';
