/** Core's record of turning a Pages, Keynote or Numbers document into a PDF to look at and a file to go on with. */
import { asSent, exact, nullable, type Read, record, rules } from '../../shared/reading/read.ts';
import { code, count, digest, id, int, is, oneOf, text, time } from '../../shared/reading/values.ts';
import { ARTIFACT_DELIVERY_V1_LIMITS, nativeDocumentFileId } from './deliveryGrant.ts';
import { identifier, isNotEarlier } from './forms.ts';
import { ArtifactPreviewConversionBindingV1, CONVERSION_LIFECYCLES } from './previewDelivery.ts';

/**
 * A family of documents: the application that wrote it, its own MIME type, and that of its companion file.
 * The companions' types are assumed.
 */
export const IWORK_FAMILIES = Object.freeze({
  pages: {
    application: 'Pages',
    mimeType: 'application/vnd.apple.pages',
    companionMimeType: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  },
  keynote: {
    application: 'Keynote',
    mimeType: 'application/vnd.apple.keynote',
    companionMimeType: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  },
  numbers: {
    application: 'Numbers',
    mimeType: 'application/vnd.apple.numbers',
    companionMimeType: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  },
} as const);
export type IWorkFamily = keyof typeof IWORK_FAMILIES;
const families = Object.keys(IWORK_FAMILIES) as IWorkFamily[];

const fileBytes = int(1, ARTIFACT_DELIVERY_V1_LIMITS.byteLength);
const bundleId = id('native_document_bundle');

export const IWorkNativeDocumentFileReferenceV1 = asSent(
  record({
    fileId: nativeDocumentFileId,
    role: oneOf(['preview', 'companion']),
    mimeType: text(256),
    byteLength: fileBytes,
    contentDigest: digest,
    contentUrl: text(),
  }),
);
export type IWorkNativeDocumentFileReferenceV1 = Read<typeof IWorkNativeDocumentFileReferenceV1>;

export const IWorkNativeDocumentSourceV1 = asSent(
  record({
    family: oneOf(families),
    mimeType: text(256),
    byteLength: fileBytes,
    contentDigest: digest,
    artifactContentDigest: digest,
  }),
);

const bundle = exact({
  type: is('artifact_native_document.bundle.v1'),
  bundleId,
  jobId: id('native_document_job'),
  binding: ArtifactPreviewConversionBindingV1,
  source: IWorkNativeDocumentSourceV1,
  lifecycle: oneOf(CONVERSION_LIFECYCLES),
  converter: exact({
    profileId: is('iwork_native_v1'),
    workerPlatform: is('darwin/arm64'),
    nativeApplication: oneOf(families.map(family => IWORK_FAMILIES[family].application)),
    buildId: identifier,
  }),
  preview: nullable(IWorkNativeDocumentFileReferenceV1),
  companion: nullable(IWorkNativeDocumentFileReferenceV1),
  failure: nullable(exact({ code: code(120) })),
  lastKnownGood: nullable(exact({ relationship: oneOf(['advanced', 'preserved']), bundleId })),
  generation: count,
  createdAt: time,
  updatedAt: time,
});

function isConsistent({ lifecycle, preview, companion, failure, source, ...it }: Read<typeof bundle>): boolean {
  const hasSucceeded = lifecycle === 'succeeded';
  const hasFailed = lifecycle === 'failed' || lifecycle === 'cancelled';
  return (
    hasSucceeded === (preview !== null && companion !== null) &&
    hasFailed === (failure !== null) &&
    (preview === null || (preview.role === 'preview' && preview.mimeType === 'application/pdf')) &&
    (companion === null ||
      (companion.role === 'companion' && companion.mimeType === IWORK_FAMILIES[source.family].companionMimeType)) &&
    isNotEarlier(it.updatedAt, it.createdAt) &&
    !(hasSucceeded && it.lastKnownGood === null)
  );
}

export const IWorkNativeDocumentBundleV1 = rules(bundle, (value, report) => {
  if (!isConsistent(value)) report('Native document lifecycle and delivery facts are inconsistent.');
});
export type IWorkNativeDocumentBundleV1 = Read<typeof IWorkNativeDocumentBundleV1>;
