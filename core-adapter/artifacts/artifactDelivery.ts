/** The short-lived permission to fetch one file of a version, and what Core answers about the conversion of one. */
import {
  ARTIFACT_DELIVERY_URL,
  ArtifactDeliveryGrantCreateRequestV1,
  ArtifactDeliveryGrantV1,
} from '../../core-contracts/artifacts/deliveryGrant.ts';
import { ArtifactPreviewConversionResponseV1 } from '../../core-contracts/artifacts/previewDelivery.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { isRecord } from '../../shared/reading/read.ts';

const ARTIFACT_DELIVERY_BASE = '/api/artifact-delivery';

/** Asks, and gives the decoded answer. Whatever its status means is the transport's matter. */
export type ArtifactDeliveryTransport = (
  path: string,
  request: { method: 'POST'; headers: Readonly<Record<string, string>>; body: string },
) => Promise<unknown>;

export interface ArtifactDeliveryGrantAnswer {
  readonly grant: ArtifactDeliveryGrantV1;
  /** Where the window goes for the file. */
  readonly navigationUrl: string;
}

export function parseArtifactDeliveryGrantResponse(value: unknown): ArtifactDeliveryGrantAnswer {
  const isEnvelope = isRecord(value) && value.ok === true && Object.keys(value).sort().join() === 'grant,ok';
  if (!isEnvelope) throw new Error('Core artifact delivery response is invalid.');
  const grant = parse(ArtifactDeliveryGrantV1, value.grant);
  const [, grantId, token] = ARTIFACT_DELIVERY_URL.exec(grant.deliveryUrl) ?? [];
  if (grantId !== grant.grantId) throw new Error('Core artifact delivery URL is not bound to its grant.');
  return Object.freeze({ grant, navigationUrl: `${ARTIFACT_DELIVERY_BASE}/open/${grantId}/${token}` });
}

export function createArtifactDeliveryClient(transport: ArtifactDeliveryTransport, basePath = ARTIFACT_DELIVERY_BASE) {
  const base = basePath.replace(/\/$/, '');
  return Object.freeze({
    async createGrant(input: unknown): Promise<ArtifactDeliveryGrantAnswer> {
      const { artifactId, artifactVersionId, fileId, disposition } = parse(ArtifactDeliveryGrantCreateRequestV1, input);
      const answer = await transport(`${base}/grants`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ artifactId, artifactVersionId, fileId, disposition }),
      });
      return parseArtifactDeliveryGrantResponse(answer);
    },
  });
}

export class AssistantArtifactConversionTransportError extends Error {
  override readonly name = 'AssistantArtifactConversionTransportError';
  readonly code = 'assistant_artifact_conversion_transport_invalid';

  constructor() {
    super('Assistant artifact conversion projection is invalid.');
  }
}

export function parseAssistantArtifactConversionResponse(
  input: unknown,
  expected: { artifactId: string; artifactVersionId: string; conversionId?: string | undefined },
): ArtifactPreviewConversionResponseV1 {
  const answer = ArtifactPreviewConversionResponseV1(input);
  const { binding, conversionId } = answer?.conversion ?? {};
  const isExpected =
    binding?.domain === 'assistant' &&
    binding.artifactId === expected.artifactId &&
    binding.sourceArtifactVersionId === expected.artifactVersionId &&
    (expected.conversionId === undefined || expected.conversionId === conversionId);
  if (!answer || !isExpected) throw new AssistantArtifactConversionTransportError();
  return answer;
}
