/** A short-lived link to one file of a native document. */
import { exact, type Read } from '../../shared/reading/read.ts';
import { digest, id, int, is, like, oneOf, text, time } from '../../shared/reading/values.ts';
import { artifactIdentity } from './forms.ts';

export const ARTIFACT_DELIVERY_V1_LIMITS = Object.freeze({ grantSeconds: 300, byteLength: 64 * 1024 * 1024 });

/** Holds the grant's id and its token. */
export const ARTIFACT_DELIVERY_URL =
  /^\/v1\/artifact-delivery\/content\/(delivery_grant_[0-9a-f]{32})\/([A-Za-z0-9_-]{43})$/;
export const nativeDocumentFileId = id('native_document_file');
const disposition = oneOf(['inline', 'attachment']);

export const ArtifactDeliveryGrantCreateRequestV1 = exact({
  artifactId: artifactIdentity,
  artifactVersionId: artifactIdentity,
  fileId: nativeDocumentFileId,
  disposition,
});
export type ArtifactDeliveryGrantCreateRequestV1 = Read<typeof ArtifactDeliveryGrantCreateRequestV1>;

/** Whoever follows the link compares the grant that it names with `grantId`. */
export const ArtifactDeliveryGrantV1 = exact({
  type: is('artifact_delivery.grant.v1'),
  grantId: id('delivery_grant'),
  artifactId: artifactIdentity,
  artifactVersionId: artifactIdentity,
  contentType: text(256),
  contentDigest: digest,
  byteLength: int(1, ARTIFACT_DELIVERY_V1_LIMITS.byteLength),
  disposition,
  deliveryUrl: like(ARTIFACT_DELIVERY_URL),
  expiresAt: time,
});
export type ArtifactDeliveryGrantV1 = Read<typeof ArtifactDeliveryGrantV1>;
