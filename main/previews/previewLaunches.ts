/**
 * Reads what Core and the window say of a preview that shall be shown. What does not fit exactly is refused.
 * `DESKTOP_DRAFT_PREVIEW_LAUNCH_TYPE`, `DESKTOP_DRAFT_PREVIEW_PROFILE`, `DESKTOP_PREVIEW_BOOTSTRAP_PROOF_VERSION` and
 * `DESKTOP_DRAFT_PREVIEW_BOOTSTRAP_PROOF_VERSION` are assumed.
 */
import { cloudPreviewGrantId, isCloudWorkspacePreviewUrl } from '../../core-contracts/previews/cloudPreviewAddress.ts';
import {
  type DraftReference,
  draftReferenceShape,
  previewGrantSegment,
  previewIdentifier,
} from '../../core-contracts/previews/previewIds.ts';
import {
  DESKTOP_DRAFT_PREVIEW_BOOTSTRAP_PATH,
  DESKTOP_PREVIEW_BOOTSTRAP_PATH,
  DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX,
} from '../../core-contracts/previews/routes.ts';
import { isRecord, own, record } from '../../shared/reading/read.ts';
import { code, is, like, time } from '../../shared/reading/values.ts';
import type { WorkspacePreviewInput } from '../../window-contract/requests/views/desktopPreviews.ts';

/** With a code that stays the same, and a message for people. */
export class DesktopPreviewError extends Error {
  readonly code: string;
  readonly reason: string | null;

  constructor(code: string, message: string, reason: string | null = null) {
    super(message);
    this.code = code;
    this.reason = reason;
  }
}

const nodeId = code(128);
const origin = like(/^https:\/\/[a-z0-9.-]{1,253}(?::\d{1,5})?$/);
const grant = like(/^[A-Za-z0-9._~+/=-]+$/, 8192);

export interface RendererLaunch {
  rendererOrigin: string;
  bootstrapUrl: string;
  grant: string;
}

const launchOf = (answer: unknown): unknown => (isRecord(answer) ? own(answer, 'launch') : null);

const artifactLaunch = record({
  type: is('artifact_preview.device_launch.v1'),
  rendererOrigin: origin,
  bootstrapPath: is(DESKTOP_PREVIEW_BOOTSTRAP_PATH),
  method: is('POST'),
  embedding: is('deny'),
  grant,
  deviceNodeId: nodeId,
  binding: record({
    domain: is('assistant'),
    artifactId: previewIdentifier,
    artifactVersionId: previewIdentifier,
    deliveryId: previewIdentifier,
  }),
});

export function validateLaunch(
  answer: unknown,
  deviceNodeId: string | null,
  { artifactId }: { artifactId: string },
): RendererLaunch & { deliveredArtifactVersionId: string } {
  const launch = artifactLaunch(launchOf(answer));
  const isOurs = launch && launch.deviceNodeId === deviceNodeId && launch.binding.artifactId === artifactId;
  if (!isOurs) {
    throw new DesktopPreviewError('desktop_preview_launch_invalid', 'VeskBrell returned an invalid preview launch.');
  }
  const { rendererOrigin, grant, binding } = launch;
  const bootstrapUrl = rendererOrigin + DESKTOP_PREVIEW_BOOTSTRAP_PATH;
  return { rendererOrigin, bootstrapUrl, grant, deliveredArtifactVersionId: binding.artifactVersionId };
}

export interface WorkspaceGrant {
  rendererOrigin: string;
  embedUrl: string;
  grantId: string;
}

/** It came through the window: only an address of the renderer that is known, or of a cloud preview, is loaded. */
export function validateWorkspacePreviewGrant(
  input: Pick<WorkspacePreviewInput, 'rendererOrigin' | 'embedUrl'>,
  knownOrigin: string | null,
): WorkspaceGrant | null {
  const rendererOrigin = origin(input.rendererOrigin);
  if (!rendererOrigin) return null;
  if (knownOrigin && rendererOrigin !== knownOrigin && !isCloudWorkspacePreviewUrl(rendererOrigin)) return null;
  const url = URL.parse(input.embedUrl);
  const isPlain = url?.protocol === 'https:' && !url.username && !url.password && !url.search;
  if (!isPlain || url.origin !== rendererOrigin) return null;
  const cloud = cloudPreviewGrantId(url.href);
  if (cloud) return { rendererOrigin, embedUrl: url.href, grantId: cloud };
  if (!url.pathname.startsWith(DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX)) return null;
  const [segment, last, ...more] = url.pathname.slice(DESKTOP_WORKSPACE_PREVIEW_PATH_PREFIX.length).split('/');
  const grantId = previewGrantSegment(segment);
  return grantId && last === 'embed' && more.length === 0 ? { rendererOrigin, embedUrl: url.href, grantId } : null;
}

export const DESKTOP_DRAFT_PREVIEW_LAUNCH_TYPE = 'assistant_webpage_draft.device_launch.v1';
export const DESKTOP_DRAFT_PREVIEW_PROFILE = 'scripts_opaque_origin_v1';
export const DESKTOP_DRAFT_PREVIEW_MAX_GRANT_MS = 10 * 60_000;

const draftLaunch = record({
  type: is(DESKTOP_DRAFT_PREVIEW_LAUNCH_TYPE),
  profile: is(DESKTOP_DRAFT_PREVIEW_PROFILE),
  rendererOrigin: origin,
  bootstrapPath: is(DESKTOP_DRAFT_PREVIEW_BOOTSTRAP_PATH),
  method: is('POST'),
  embedding: is('deny'),
  grant,
  deviceNodeId: nodeId,
  runId: previewIdentifier,
  conversationId: previewIdentifier,
  reference: draftReferenceShape,
  expiresAt: time,
});

export interface ExpectedDraftLaunch {
  deviceNodeId: string | null;
  runId: string;
  conversationId: string;
  reference: DraftReference;
  now: number;
}

export function validateDesktopDraftLaunch(answer: unknown, expected: ExpectedDraftLaunch): RendererLaunch {
  const launch = draftLaunch(launchOf(answer));
  const left = launch ? Date.parse(launch.expiresAt) - expected.now : 0;
  const isOurs =
    launch &&
    launch.deviceNodeId === expected.deviceNodeId &&
    launch.runId === expected.runId &&
    launch.conversationId === expected.conversationId &&
    (['draftId', 'attemptGeneration', 'snapshotSeq', 'contentDigest'] as const).every(
      key => launch.reference[key] === expected.reference[key],
    );
  if (!isOurs || left <= 0 || left > DESKTOP_DRAFT_PREVIEW_MAX_GRANT_MS) {
    throw new DesktopPreviewError('desktop_draft_launch_invalid', 'VeskBrell returned an invalid draft launch.');
  }
  const { rendererOrigin, grant } = launch;
  return { rendererOrigin, bootstrapUrl: rendererOrigin + DESKTOP_DRAFT_PREVIEW_BOOTSTRAP_PATH, grant };
}

export const DESKTOP_PREVIEW_BOOTSTRAP_PROOF_VERSION = 'vesk.device-preview-bootstrap.v1';
export const DESKTOP_DRAFT_PREVIEW_BOOTSTRAP_PROOF_VERSION = 'vesk.device-draft-bootstrap.v1';

interface ProofFacts {
  deviceId: string;
  deviceNodeId: string;
  rendererOrigin: string;
  grant: string;
  signedAt: string;
}
const proofPayload = (version: string, { deviceId, deviceNodeId, rendererOrigin, grant, signedAt }: ProofFacts) =>
  [version, deviceId, deviceNodeId, rendererOrigin, grant, signedAt].join('\n');

/** What the device key signs, so that a grant is of no use on another computer. */
export const buildDesktopPreviewBootstrapProofPayload = (facts: ProofFacts): string =>
  proofPayload(DESKTOP_PREVIEW_BOOTSTRAP_PROOF_VERSION, facts);
export const buildDesktopDraftBootstrapProofPayload = (facts: ProofFacts): string =>
  proofPayload(DESKTOP_DRAFT_PREVIEW_BOOTSTRAP_PROOF_VERSION, facts);

/** How lively the viewer of a draft may be. It stays in the address and never reaches Core. */
export function withDraftMotionFragment(address: string, motion: string): string {
  const word = motion.trim().toLowerCase();
  const value = word === 'off' ? 'off' : ['minimal', 'reduced'].includes(word) ? 'minimal' : 'standard';
  return `${address.split('#')[0]}#vesk-motion=${value}`;
}
