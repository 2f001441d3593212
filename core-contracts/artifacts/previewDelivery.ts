/**
 * What Core delivers when a version is previewed, how it converts a file into something that can be shown, and the
 * launch of its isolated renderer. The members that this application reads are required, and the others pass.
 * `ASSISTANT_ARTIFACT_PREVIEW_V1_LIMITS`, `ArtifactPreviewLaunchErrorV1` and `ArtifactPreviewLaunchRevokeResponseV1`
 * are assumed.
 */
import { asSent, exact, nullable, optional, type Read, record, rules } from '../../shared/reading/read.ts';
import { bool, code, count, digest, id, int, is, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { artifactIdentity, isNotEarlier, safeCode } from './forms.ts';
import { ArtifactPreviewCapabilityLevelV1 } from './previewCapability.ts';
import { artifactPreviewPath } from './versionPath.ts';

export const ASSISTANT_ARTIFACT_PREVIEW_V1_LIMITS = Object.freeze({ contentBytes: 2_000_000 });

export const CONVERSION_LIFECYCLES = ['queued', 'processing', 'succeeded', 'failed', 'cancelled'] as const;

/** What a conversion belongs to. A run of the runtime has no conversation. */
export const ArtifactPreviewConversionBindingV1 = asSent(
  record({
    domain: oneOf(['assistant', 'runtime']),
    conversationId: nullable(artifactIdentity),
    runId: artifactIdentity,
    artifactId: artifactIdentity,
    sourceArtifactVersionId: artifactIdentity,
  }),
);

const converted = asSent(
  record({
    contentDigest: digest,
    mimeType: text(256),
    byteLength: int(1),
    conversionReceipt: asSent(record({ sourceContentDigest: digest })),
  }),
);

const conversion = asSent(
  record({
    conversionId: id('preview_conversion'),
    attemptId: artifactIdentity,
    binding: ArtifactPreviewConversionBindingV1,
    lifecycle: oneOf(CONVERSION_LIFECYCLES),
    source: asSent(record({ contentDigest: digest, byteLength: count, detectedMimeType: text(256) })),
    converter: asSent(record({ profileId: safeCode })),
    result: nullable(asSent(record({ delivery: converted, derivedArtifactVersionId: artifactIdentity }))),
    failure: nullable(object),
    capabilities: asSent(record({ preview: bool, view: bool })),
    lastKnownGood: nullable(asSent(record({ relationship: code(120), artifactVersionId: artifactIdentity }))),
    createdAt: time,
    updatedAt: time,
  }),
);
export type ArtifactPreviewConversionV1 = Read<typeof conversion>;

function isConversionConsistent(it: ArtifactPreviewConversionV1): boolean {
  const { lifecycle, result, capabilities, lastKnownGood } = it;
  const hasSucceeded = lifecycle === 'succeeded';
  const hasFailed = lifecycle === 'failed' || lifecycle === 'cancelled';
  return (
    hasSucceeded === (result !== null) &&
    hasFailed === (it.failure !== null) &&
    capabilities.preview === hasSucceeded &&
    capabilities.view === hasSucceeded &&
    isNotEarlier(it.updatedAt, it.createdAt) &&
    (result === null || result.delivery.conversionReceipt.sourceContentDigest === it.source.contentDigest) &&
    (lastKnownGood?.relationship !== 'advanced' ||
      lastKnownGood.artifactVersionId === result?.derivedArtifactVersionId) &&
    !(hasSucceeded && lastKnownGood === null)
  );
}

export const ArtifactPreviewConversionResponseV1 = asSent(
  record({
    ok: optional(is(true)),
    conversion: rules(conversion, (value, report) => {
      if (!isConversionConsistent(value)) report('Conversion lifecycle, capability, and LKG facts are inconsistent.');
    }),
  }),
);
export type ArtifactPreviewConversionResponseV1 = Read<typeof ArtifactPreviewConversionResponseV1>;

const shown = { level: ArtifactPreviewCapabilityLevelV1, label: text(120) };
const renderer = asSent(
  record({
    deliveryId: artifactIdentity,
    contentDigest: digest,
    mimeType: text(256),
    byteLength: int(1),
    capability: asSent(record({ renderer: safeCode, cspProfile: safeCode, sandboxProfile: safeCode, ...shown })),
  }),
);
export const CONTROLLED_RENDERER = 'controlled_renderer';
const VIDEO_RENDERER = 'controlled_video_mp4_v1';

const descriptor = asSent(
  record({
    artifactId: artifactIdentity,
    requestedArtifactVersionId: artifactIdentity,
    deliveredArtifactVersionId: artifactIdentity,
    selection: oneOf(['requested_version', 'last_known_good']),
    attempt: asSent(record({ attemptId: artifactIdentity, artifactVersionId: artifactIdentity })),
    content: asSent(record({ byteLength: count, mimeType: text(256), contentHash: digest })),
    capability: asSent(record({ runtime: safeCode, ...shown })),
    delivery: asSent(
      record({
        mode: safeCode,
        previewUrl: text(),
        cspProfile: safeCode,
        sandboxProfile: safeCode,
        renderer: optional(nullable(renderer)),
      }),
    ),
  }),
);
export type AssistantArtifactPreviewDescriptorV1 = Read<typeof descriptor>;

const isControlledVideo = ({ content, delivery }: AssistantArtifactPreviewDescriptorV1) =>
  content.mimeType === 'video/mp4' &&
  delivery.mode === CONTROLLED_RENDERER &&
  delivery.renderer?.capability.renderer === VIDEO_RENDERER;

function isDescriptorConsistent(it: AssistantArtifactPreviewDescriptorV1): boolean {
  const { artifactId, deliveredArtifactVersionId: artifactVersionId, content, capability, delivery } = it;
  const { renderer } = delivery;
  return (
    it.attempt.artifactVersionId === artifactVersionId &&
    delivery.previewUrl === artifactPreviewPath('core', { artifactId, artifactVersionId }) &&
    (it.selection === 'last_known_good' || it.requestedArtifactVersionId === artifactVersionId) &&
    (delivery.mode !== CONTROLLED_RENDERER ||
      (!!renderer &&
        delivery.cspProfile === renderer.capability.cspProfile &&
        delivery.sandboxProfile === renderer.capability.sandboxProfile &&
        renderer.contentDigest === content.contentHash &&
        renderer.mimeType === content.mimeType &&
        renderer.byteLength === content.byteLength &&
        renderer.capability.level === capability.level &&
        renderer.capability.label === capability.label))
  );
}

/** With Core's path of the preview: the BFF's is exchanged before and after. */
export const AssistantArtifactPreviewDeliveryResponseV1 = asSent(
  record({
    ok: optional(is(true)),
    preview: rules(descriptor, (value, report) => {
      if (value.content.byteLength > ASSISTANT_ARTIFACT_PREVIEW_V1_LIMITS.contentBytes && !isControlledVideo(value)) {
        report('Only the controlled MP4 renderer permits larger preview content.');
      }
      if (!isDescriptorConsistent(value)) report('Preview delivery identity is inconsistent.');
    }),
  }),
);
export type AssistantArtifactPreviewDeliveryResponseV1 = Read<typeof AssistantArtifactPreviewDeliveryResponseV1>;

export const AssistantArtifactRepairAttemptResponseV1 = asSent(
  record({
    ok: optional(is(true)),
    repairAttempt: asSent(
      record({
        repairAttemptId: artifactIdentity,
        artifactId: artifactIdentity,
        baseArtifactVersionId: artifactIdentity,
        status: code(120),
        createdAt: time,
        updatedAt: time,
      }),
    ),
  }),
);
export type AssistantArtifactRepairAttemptResponseV1 = Read<typeof AssistantArtifactRepairAttemptResponseV1>;

export const ArtifactPreviewLaunchBindingV1 = exact({
  domain: oneOf(['assistant', 'runtime']),
  runId: artifactIdentity,
  artifactId: artifactIdentity,
  artifactVersionId: artifactIdentity,
  deliveryId: artifactIdentity,
  contentDigest: digest,
});
export type ArtifactPreviewLaunchBindingV1 = Read<typeof ArtifactPreviewLaunchBindingV1>;

export const ArtifactPreviewLaunchResponseV1 = asSent(
  record({
    ok: optional(is(true)),
    launch: asSent(record({ binding: ArtifactPreviewLaunchBindingV1, expiresAt: time, interaction: bool })),
  }),
);
export type ArtifactPreviewLaunchResponseV1 = Read<typeof ArtifactPreviewLaunchResponseV1>;

export const ArtifactPreviewLaunchErrorV1 = asSent(
  record({ ok: is(false), error: asSent(record({ code: code(120) })) }),
);
export const ArtifactPreviewLaunchRevokeResponseV1 = asSent(record({ ok: is(true) }));
