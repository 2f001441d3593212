/** At what level an artifact can be shown, and under which limits. */
import { exact, list, nullable, type Read, rules } from '../../shared/reading/read.ts';
import { bool, int, is, oneOf } from '../../shared/reading/values.ts';
import { ascending, httpsOrigin, ARTIFACT_PREVIEW_DELIVERY_V1_LIMITS as LIMITS, mimeType, safeCode } from './forms.ts';

export const LABELS = Object.freeze({
  full_preview: 'Full Preview',
  managed_preview: 'Managed Preview',
  file_card: 'File Card',
  attachment_only: 'Attachment Only',
});
export type ArtifactPreviewCapabilityLevel = keyof typeof LABELS;
const ARTIFACT_PREVIEW_CAPABILITY_LEVELS = Object.freeze(Object.keys(LABELS) as ArtifactPreviewCapabilityLevel[]);
export const ArtifactPreviewCapabilityLevelV1 = oneOf(ARTIFACT_PREVIEW_CAPABILITY_LEVELS);
const DELIVERABLE: ReadonlySet<string> = new Set<ArtifactPreviewCapabilityLevel>(['full_preview', 'managed_preview']);

const manifest = exact({
  level: ArtifactPreviewCapabilityLevelV1,
  label: oneOf(Object.values(LABELS)),
  renderer: nullable(safeCode),
  ready: bool,
  allowedActions: ascending(list(oneOf(['download', 'view']), 2, 1), 'Allowed actions must be unique and canonical.'),
  allowedMimeTypes: ascending(
    list(mimeType, LIMITS.allowedMimeTypes),
    'Allowed MIME types must be unique and canonical.',
  ),
  maxByteLength: int(1, LIMITS.byteLength),
  networkAllowlist: ascending(
    list(httpsOrigin, LIMITS.allowedOrigins),
    'Network origins must be unique and canonical.',
  ),
  cspProfile: is('artifact_sandbox_v1'),
  sandboxProfile: is('scripts_blocked_v1'),
  cachePolicy: is('private_no_store'),
});

/** What can be shown may only be viewed, anything else only be downloaded. */
function isConsistent(it: Read<typeof manifest>): boolean {
  const isDeliverable = DELIVERABLE.has(it.level);
  const [action, ...others] = it.allowedActions;
  return (
    it.label === LABELS[it.level] &&
    it.ready === isDeliverable &&
    others.length === 0 &&
    (isDeliverable
      ? it.renderer !== null && action === 'view' && it.allowedMimeTypes.length > 0
      : it.renderer === null &&
        action === 'download' &&
        it.allowedMimeTypes.length === 0 &&
        it.networkAllowlist.length === 0)
  );
}

export const ArtifactPreviewCapabilityManifestV1 = rules(manifest, (value, report) => {
  if (!isConsistent(value)) report('Preview capability manifest facts are inconsistent.');
});
export type ArtifactPreviewCapabilityManifestV1 = Read<typeof ArtifactPreviewCapabilityManifestV1>;
