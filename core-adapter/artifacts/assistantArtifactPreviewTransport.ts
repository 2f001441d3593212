/** What the BFF answers about the preview of a version. The pinned records name Core's paths in place of its own. */
import {
  ArtifactPreviewLaunchBindingV1,
  ArtifactPreviewLaunchResponseV1,
  AssistantArtifactPreviewDeliveryResponseV1,
  type AssistantArtifactPreviewDescriptorV1,
  AssistantArtifactRepairAttemptResponseV1,
  CONTROLLED_RENDERER,
} from '../../core-contracts/artifacts/previewDelivery.ts';
import { type ArtifactPathForm, artifactPreviewPath } from '../../core-contracts/artifacts/versionPath.ts';
import type { Bilingual } from '../../shared/bilingual.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { isRecord, own } from '../../shared/reading/read.ts';

export class AssistantArtifactPreviewTransportError extends Error {
  override readonly name = 'AssistantArtifactPreviewTransportError';
  readonly code = 'assistant_artifact_preview_transport_invalid';

  constructor() {
    super('Browser Assistant artifact preview transport projection is invalid.');
  }
}

type Version = { artifactId: string; artifactVersionId: string };

/** The path, when it is just that of the version: compared as it stands, and as a browser would read it. */
function exactPreviewPath(value: unknown, form: ArtifactPathForm, version: Version): string {
  const wanted = artifactPreviewPath(form, version);
  const origin = 'https://artifact.invalid';
  const read = typeof value === 'string' && URL.canParse(value, origin) ? new URL(value, origin) : null;
  const isExact = value === wanted && read?.origin === origin && read.pathname === wanted && !read.search && !read.hash;
  if (!isExact) throw new AssistantArtifactPreviewTransportError();
  return wanted;
}

export function parseAssistantArtifactBffPreviewResponse(input: unknown): AssistantArtifactPreviewDeliveryResponseV1 {
  const preview = isRecord(input) ? input.preview : null;
  const { artifactId, deliveredArtifactVersionId, delivery } = isRecord(preview) ? preview : {};
  if (typeof artifactId !== 'string' || typeof deliveredArtifactVersionId !== 'string' || !isRecord(delivery)) {
    throw new AssistantArtifactPreviewTransportError();
  }
  const version = { artifactId, artifactVersionId: deliveredArtifactVersionId };
  const previewUrl = exactPreviewPath(delivery.previewUrl, 'browser', version);
  const ofCore = { ...delivery, previewUrl: artifactPreviewPath('core', version) };
  const parsed = parse(AssistantArtifactPreviewDeliveryResponseV1, {
    ...(input as object),
    preview: { ...(preview as object), delivery: ofCore },
  });
  return { ...parsed, preview: { ...parsed.preview, delivery: { ...parsed.preview.delivery, previewUrl } } };
}

export const parseAssistantArtifactBffRepairResponse = (input: unknown): AssistantArtifactRepairAttemptResponseV1 =>
  parse(AssistantArtifactRepairAttemptResponseV1, input);

export interface AssistantArtifactWebLaunchInput extends Version {
  runId: string;
  /** The preview as it is held, with the BFF's path. */
  descriptor: unknown;
}

/** The held preview, when it is one of this version that Core's renderer shows. */
function heldRenderer({ artifactId, artifactVersionId, descriptor }: AssistantArtifactWebLaunchInput) {
  const { preview } = parseAssistantArtifactBffPreviewResponse({ ok: true, preview: descriptor });
  const { renderer, mode } = preview.delivery;
  const isOfVersion = preview.artifactId === artifactId && preview.requestedArtifactVersionId === artifactVersionId;
  if (!isOfVersion || mode !== CONTROLLED_RENDERER || !renderer) throw new AssistantArtifactPreviewTransportError();
  return { preview, renderer };
}

/** Scripts may only run where nothing of theirs can reach the page around them. */
const INTERACTIVE_SANDBOXES: readonly string[] = ['scripts_blocked_v1', 'scripts_opaque_origin_v1'];
const mayInteract = (it: AssistantArtifactPreviewDescriptorV1) =>
  it.requestedArtifactVersionId === it.deliveredArtifactVersionId &&
  it.content.mimeType === 'text/html; charset=utf-8' &&
  INTERACTIVE_SANDBOXES.includes(it.delivery.sandboxProfile);

export function parseAssistantArtifactBffLaunchResponse(
  input: unknown,
  expected: AssistantArtifactWebLaunchInput & { interaction: boolean },
  now = Date.now(),
): ArtifactPreviewLaunchResponseV1 {
  return orTransportError(() => {
    const { preview, renderer } = heldRenderer(expected);
    const answer = parse(ArtifactPreviewLaunchResponseV1, input);
    const { binding, expiresAt, interaction } = answer.launch;
    const isExpected =
      binding.domain === 'assistant' &&
      binding.runId === expected.runId &&
      binding.artifactId === preview.artifactId &&
      binding.artifactVersionId === preview.deliveredArtifactVersionId &&
      binding.deliveryId === renderer.deliveryId &&
      binding.contentDigest === renderer.contentDigest &&
      Date.parse(expiresAt) > now &&
      interaction === expected.interaction &&
      (!interaction || mayInteract(preview));
    if (!isExpected) throw new AssistantArtifactPreviewTransportError();
    return answer;
  });
}

/** Two launches with the same key show the same thing. */
export const assistantArtifactWebLaunchBindingKey = (input: AssistantArtifactWebLaunchInput): string =>
  orTransportError(() => {
    const { preview, renderer } = heldRenderer(input);
    const binding = parse(ArtifactPreviewLaunchBindingV1, {
      domain: 'assistant',
      runId: input.runId,
      artifactId: preview.artifactId,
      artifactVersionId: preview.deliveredArtifactVersionId,
      deliveryId: renderer.deliveryId,
      contentDigest: renderer.contentDigest,
    });
    const { runId, artifactId, artifactVersionId, deliveryId, contentDigest } = binding;
    return JSON.stringify([runId, artifactId, input.artifactVersionId, artifactVersionId, deliveryId, contentDigest]);
  });

function orTransportError<T>(work: () => T): T {
  try {
    return work();
  } catch {
    throw new AssistantArtifactPreviewTransportError();
  }
}

export const ASSISTANT_ARTIFACT_PREVIEW_NOT_READY_REASONS = [
  'raster_conversion_not_started',
  'raster_worker_unavailable',
] as const;
export type AssistantArtifactPreviewNotReadyReason = (typeof ASSISTANT_ARTIFACT_PREVIEW_NOT_READY_REASONS)[number];

export const ASSISTANT_ARTIFACT_PREVIEW_NOT_READY_REASON_TEXT: Readonly<
  Record<AssistantArtifactPreviewNotReadyReason, Readonly<Bilingual>>
> = Object.freeze({
  raster_conversion_not_started: Object.freeze({
    zh: '图片的安全预览还在准备中，请稍后再试；也可以先下载原图查看。',
    en: "The image's safe preview is still being prepared; try again shortly, or download the original image.",
  }),
  raster_worker_unavailable: Object.freeze({
    zh: '图片安全预览服务当前不可用，暂时无法预览；可以先下载原图查看。',
    en: 'The image safe-preview service is unavailable right now; download the original image to view it.',
  }),
});

const isReason = (value: unknown): value is AssistantArtifactPreviewNotReadyReason =>
  typeof value === 'string' && Object.hasOwn(ASSISTANT_ARTIFACT_PREVIEW_NOT_READY_REASON_TEXT, value);

/** Of a request for a preview that failed: whether it is only not ready yet. A reason of a newer Core has no words here. */
export function assistantArtifactPreviewNotReadyOf(
  error: unknown,
): { reason: AssistantArtifactPreviewNotReadyReason | null } | null {
  const body = typeof error === 'object' && error !== null && 'body' in error ? error.body : null;
  if (!isRecord(body) || own(body, 'code') !== 'assistant_artifact_preview_not_ready') return null;
  const reason = own(body, 'reason');
  return { reason: isReason(reason) ? reason : null };
}

export const assistantArtifactPreviewNotReadyReasonText = (reason: unknown): Readonly<Bilingual> | null =>
  isReason(reason) ? ASSISTANT_ARTIFACT_PREVIEW_NOT_READY_REASON_TEXT[reason] : null;
