/**
 * The one door to what all sides share of Core's records. Pages take these names from here, never from the modules
 * behind it, so that they mean the same everywhere. The build also makes a file of it, which the main process loads.
 */
import { fold, isFilled } from '../../shared/reading/loose.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { getVeskBrellModeConfig, VESKBRELL_CHAT_MODES, type VeskBrellChatMode } from './runtime/chatModes.ts';

export {
  buildArtifactExportActions,
  buildArtifactVersionRecord,
  cleanLiveSurfaceEditReceiptText,
  extractMessageArtifactManifests,
  isInPlaceArtifactPatchPayload,
  liveSurfaceEditReceiptText,
  looksLikeRawLiveSurfacePatchText,
} from '../artifacts/artifactManifests.ts';
export {
  ALLOWED_ARTIFACT_PREVIEW_API_PATH_PREFIX,
  ARTIFACT_PREVIEW_PATH_CANDIDATE_ORDER,
  ARTIFACT_PREVIEW_QUERY_RESERVED_CHARACTERS,
  ARTIFACT_SCOPED_DOWNLOAD_ROUTE_TEMPLATE,
  ARTIFACT_SCOPED_PREVIEW_ROUTE_TEMPLATE,
  artifactExportFormatFromPath,
  artifactExtensionFromPath,
  artifactFileExtensionAllowed,
  artifactFilePreviewable,
  artifactKindFromPath,
  artifactMimeTypeFromPath,
  bestArtifactPreviewPath,
  buildScopedArtifactDownloadPath,
  buildScopedArtifactPreviewPath,
  CLOUD_ARTIFACT_EXTENSION_PATTERN,
  CLOUD_ARTIFACT_FILE_EXTENSIONS,
  CLOUD_ARTIFACT_PATH_PATTERN,
  DISALLOWED_ARTIFACT_PREVIEW_PATH_MARKERS,
  encodeArtifactPath,
  encodeArtifactPreviewEntrypoint,
  extractCloudArtifactRefsFromText,
  isAllowedArtifactPreviewPath,
  isOpenableArtifactAddress,
  isRelativeArtifactPreviewEntrypoint,
  sanitizeArtifactRelativePath,
} from '../artifacts/artifactPaths.ts';
export {
  ARTIFACT_MANIFEST_CATEGORY_COPY,
  ARTIFACT_MANIFEST_RESPONSE_CATEGORIES,
  calmManifestCategoryCopy,
  classifyArtifactManifestResponseCategory,
} from '../artifacts/artifactStatus.ts';
export {
  AssistantWebpageDraftLaunchRequestV1,
  AssistantWebpageDraftLaunchResponseV1,
  AssistantWebpageDraftReferenceV1,
} from '../assistant-run/webpageDraft.ts';
export { normalizeBetaCohortEnrollmentSnapshot } from './beta/enrollment.ts';
export { normalizeBetaFeedbackEvent, normalizeRedactedSupportBundle } from './beta/support.ts';
export { normalizeBrainMemoryContextAttachment } from './brain-memory/context.ts';
export { normalizeBrowserDispatchMode } from './devices/dispatchMode.ts';
export {
  normalizeDeviceCapabilityExecutionTier,
  normalizeDeviceRegistryExecutorMode,
  normalizeDeviceRegistryRecord,
  normalizeDeviceRegistrySnapshot,
} from './devices/registry.ts';
export { buildVeskLiveContextAttachment } from './live-session/context.ts';
export { buildLiveSurfaceAnnotationContextAttachment } from './live-surface/links.ts';
export { normalizeVeskUseActionBatch, normalizeVeskUseExecutionSurface } from './policy/useActions.ts';
export { evaluateVeskUseGuardDecision, getVeskUseGuardDecision, veskUseBlockedLabel } from './policy/veskUse.ts';
export {
  buildVeskBrellModeRequestConfig,
  getVeskBrellModeConfig,
  resolveVeskBrellGatewayRouting,
  VESKBRELL_AGENT_MODE,
  VESKBRELL_CHAT_MODES,
  VESKBRELL_ENGINE,
  VESKBRELL_GATEWAY_FAST_MODEL,
  VESKBRELL_GATEWAY_REASONING_MODEL,
} from './runtime/chatModes.ts';
export {
  normalizeContextCompressionMetadata,
  serializeContextCompressionMetadata,
} from './runtime/contextCompression.ts';
export { buildVeskCoreServiceProfile } from './runtime/coreServiceProfile.ts';
export { normalizeEntitlementSnapshot } from './runtime/entitlements.ts';
export { normalizeRequestRoutingTarget } from './runtime/routingTargets.ts';
export {
  classifyRuntimeAccessError,
  describeRuntimeBoundary,
  describeRuntimeGuidance,
  describeRuntimeSignals,
} from './runtime/runtimeAccess.ts';
export {
  buildSurfaceCancelReceipt,
  deriveSafeToRetry,
  SURFACE_CANCEL_REASON_CODES,
  SURFACE_CANCEL_REASON_SOURCES,
  SURFACE_CANCEL_RECEIPT_FIELDS,
  SURFACE_CANCEL_RECEIPT_TYPE,
  SURFACE_CANCEL_TERMINAL_KINDS,
} from './runtime/surfaceCancelReceipt.ts';
export {
  buildSandboxLeaseDescriptor,
  normalizeChatSyncEvent,
  resolveUserPoolRuntime,
} from './runtime/userPools.ts';

// assumed
export const VESK_CONVERSATION_TURN_ROLES = Object.freeze(['user', 'assistant', 'system', 'tool'] as const);
export const VESK_CREATION_STARTER_KINDS = Object.freeze(['web_page', 'document', 'image', 'video', 'slides'] as const);
export type VeskCreationStarterKind = (typeof VESK_CREATION_STARTER_KINDS)[number];
export const isVeskCreationStarterKind = (value: unknown): value is VeskCreationStarterKind =>
  VESK_CREATION_STARTER_KINDS.some(kind => kind === value);

const modeIds = new Set(VESKBRELL_CHAT_MODES.map(({ id }) => id));

/** A chat mode in any spelling; `auto` for what is none. */
export function normalizeVeskBrellChatMode(value: unknown): string {
  const id = fold(value);
  return modeIds.has(id) ? id : 'auto';
}

/** What a mode stands for; null for `auto`, which stands for nothing. */
export function veskBrellModePreset(value: unknown): VeskBrellChatMode | null {
  const id = normalizeVeskBrellChatMode(value);
  return id === 'auto' ? null : getVeskBrellModeConfig(id);
}

const MODE_KEYS = ['veskBrellMode', 'veskbrell_mode', 'chatMode', 'chat_mode'];
const firstRecord = (body: JsonRecord, ...keys: string[]): JsonRecord =>
  keys.map(key => own(body, key)).find(isRecord) ?? {};

/** The mode that the body of a request names, wherever it does so. */
export function resolveVeskBrellChatMode(body: unknown): string {
  if (!isFilled(body)) return 'auto';
  const context = firstRecord(body, 'executionContext', 'execution_context');
  const metadata = firstRecord(body, 'metadata', 'context_metadata', 'contextMetadata');
  const named = [
    ...MODE_KEYS.map(key => own(body, key)),
    ...MODE_KEYS.map(key => own(context, key)),
    ...MODE_KEYS.slice(0, 2).map(key => own(metadata, key)),
  ];
  return normalizeVeskBrellChatMode(named.find(Boolean));
}
