/** Whether an artifact can be looked at or saved, and why an answer about it failed. */
import { amount, compact, firstGiven, firstUsable, recordOf, vocabulary, words } from '../../shared/reading/loose.ts';
import { members, metadata, raw } from '../../shared/reading/members.ts';
import { isRecord, or, own } from '../../shared/reading/read.ts';
import { actionTruth } from '../truths.ts';

export const normalizeArtifactPreviewLifecycleStatus = or(
  vocabulary({
    pending: 'queued',
    generating: 'generation_running',
    available: 'generated ready preview_available',
    download_only: 'download',
    converting: 'conversion_running',
    conversion_failed: 'conversion_error',
    preview_failed: 'preview_error failed',
    unavailable: 'missing',
    deleted: 'removed',
  }),
  'unknown',
);
export const normalizeArtifactConversionStatus = or(
  vocabulary({
    not_required: 'none skipped',
    queued: 'pending',
    running: 'converting',
    succeeded: 'success completed',
    failed: 'error',
    unsupported: 'not_supported',
  }),
  'unknown',
);

const status = members({
  artifactId: 'artifactId id',
  conversationId: 'conversationId',
  sessionId: 'sessionId',
  version: firstUsable('version', amount),
  activePreviewPath: 'activePreviewPath entrypoint',
  lifecycleStatus: firstGiven('lifecycleStatus previewStatus status'),
  conversionStatus: firstGiven('conversionStatus officeConversionStatus', normalizeArtifactConversionStatus),
  previewAvailable: firstUsable('previewAvailable canPreview', actionTruth),
  downloadAvailable: firstUsable('downloadAvailable canDownload', actionTruth),
  followUpContextAvailable: firstUsable('followUpContextAvailable canFollowUp', actionTruth),
  blockedReason: 'blockedReason reason',
  updatedAt: 'updatedAt',
  metadata,
  raw,
});

const isPreviewable = (file: unknown) => isRecord(file) && Boolean(own(file, 'previewable'));

/** The state of an artifact's preview, completed from its manifest; absent when neither names an artifact. */
export function normalizeArtifactPreviewStatusSnapshot(value: unknown, manifest?: unknown) {
  const got = status(value);
  const of = (key: string) => own(recordOf(manifest), key);
  if (got.artifactId === undefined && !isRecord(manifest)) return undefined;
  const files = of('files');
  const listed: unknown[] = Array.isArray(files) ? files : [];
  const previewAvailable = got.previewAvailable ?? (Boolean(of('previewUrl')) || listed.some(isPreviewable));
  const lifecycle =
    got.lifecycleStatus ?? (of('previewUrl') ? 'available' : of('downloadUrl') ? 'download_only' : undefined);
  return compact({
    type: 'artifact_preview.status' as const,
    artifactId: got.artifactId ?? words(of('artifactId')) ?? 'unknown',
    conversationId: got.conversationId ?? words(of('conversationId')),
    sessionId: got.sessionId ?? words(of('sessionId')),
    version: got.version ?? amount(of('version')),
    activePreviewPath: got.activePreviewPath ?? words(of('entrypoint')),
    lifecycleStatus: normalizeArtifactPreviewLifecycleStatus(lifecycle),
    conversionStatus: got.conversionStatus,
    previewAvailable,
    downloadAvailable: got.downloadAvailable ?? (Boolean(of('downloadUrl')) || listed.length > 0),
    followUpContextAvailable: got.followUpContextAvailable ?? previewAvailable,
    blockedReason: got.blockedReason,
    updatedAt: got.updatedAt,
    metadata: got.metadata,
    raw: got.raw,
  });
}

export const ARTIFACT_MANIFEST_RESPONSE_CATEGORIES = Object.freeze([
  'valid',
  'expired',
  'not_found',
  'access_denied',
  'invalid_path',
  'unsupported',
] as const);
export type ArtifactManifestCategory = (typeof ARTIFACT_MANIFEST_RESPONSE_CATEGORIES)[number];

export const ARTIFACT_MANIFEST_CATEGORY_COPY: Readonly<Record<ArtifactManifestCategory, string>> = Object.freeze({
  valid: 'The artifact is ready.',
  expired: 'This artifact has expired. Ask for it again to get a new one.',
  not_found: 'This artifact could not be found.',
  access_denied: 'You do not have access to this artifact.',
  invalid_path: 'This file is not part of the artifact.',
  unsupported: 'This kind of artifact cannot be shown here.',
});
const copies = new Map<unknown, string>(Object.entries(ARTIFACT_MANIFEST_CATEGORY_COPY));
export const calmManifestCategoryCopy = (category: unknown): string =>
  copies.get(category) ?? ARTIFACT_MANIFEST_CATEGORY_COPY.not_found;

/** By the code of the error, in the order in which they are tried; a status counts where no code is known. */
const REFUSALS: [ArtifactManifestCategory, codes: ReadonlySet<string>, statuses: readonly number[]][] = [
  ['expired', new Set(['expired', 'artifact_expired', 'manifest_expired', 'link_expired']), [410]],
  ['not_found', new Set(['not_found', 'artifact_not_found', 'manifest_not_found', 'missing_manifest']), []],
  ['access_denied', new Set(['access_denied', 'forbidden', 'unauthorized', 'permission_denied']), [401, 403]],
  ['invalid_path', new Set(['invalid_path', 'artifact_path_invalid', 'path_not_allowed']), [400]],
  ['unsupported', new Set(['unsupported', 'unsupported_artifact', 'unsupported_media_type']), [415]],
]; // assumed

/** What an answer about a manifest came to. */
export function classifyArtifactManifestResponseCategory({
  errorCode,
  statusCode,
}: {
  errorCode?: unknown;
  statusCode?: unknown;
} = {}): ArtifactManifestCategory {
  const code = words(errorCode)?.toLowerCase() ?? '';
  const status = typeof statusCode === 'number' && Number.isFinite(statusCode) ? statusCode : 0;
  if (code === '' && (status === 0 || (status >= 200 && status <= 299))) return 'valid';
  const refusal = REFUSALS.find(([, codes, statuses]) => codes.has(code) || statuses.includes(status));
  if (refusal) return refusal[0];
  return status === 0 ? 'valid' : 'not_found';
}
