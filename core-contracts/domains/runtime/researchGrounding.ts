/** A piece of research: its sources, what it claims of them, and the report of the worker who did it. */
import { exact, list, nullable, type Read, where } from '../../../shared/reading/read.ts';
import { canonical, count, digest, id, int, is, oneOf, text, time } from '../../../shared/reading/values.ts';
import { PRODUCTS } from '../registries/productForms.ts';

export const RESEARCH_GROUNDING_V1_LIMITS = Object.freeze({
  title: 512,
  excerpt: 4_096,
  summary: 8_192,
  sources: 200,
  claims: 200,
  citationsPerClaim: 50,
}); // assumed
const LIMITS = RESEARCH_GROUNDING_V1_LIMITS;

const RESEARCH_CONFIDENCES = ['high', 'medium', 'low', 'unknown'] as const;
const RESEARCH_LIFECYCLES = ['queued', 'researching', 'synthesizing', 'succeeded', 'failed', 'cancelled'] as const;

const researchId = id('research');
const name = canonical(512);

const source = {
  uri: where(text(2_048), value => URL.canParse(value)),
  title: text(LIMITS.title),
  publisher: text(256, 0),
  retrievedAt: time,
  contentDigest: digest,
  excerpt: text(LIMITS.excerpt, 0),
};
const claim = { statement: text(LIMITS.summary), confidence: oneOf(RESEARCH_CONFIDENCES) };

export const ResearchGroundingSourceV1 = exact({
  type: is('research_grounding.source.v1'),
  sourceId: name,
  researchId,
  ...source,
});
export type ResearchGroundingSourceV1 = Read<typeof ResearchGroundingSourceV1>;

export const ResearchGroundingClaimV1 = exact({
  type: is('research_grounding.claim.v1'),
  claimId: name,
  researchId,
  ordinal: int(1),
  ...claim,
  citationIds: list(name, LIMITS.citationsPerClaim, 1),
});
export type ResearchGroundingClaimV1 = Read<typeof ResearchGroundingClaimV1>;

export const ResearchGroundingBindingV1 = exact({
  domain: oneOf(['assistant', 'runtime']),
  runId: nullable(name),
  artifactId: nullable(name),
  artifactVersionId: nullable(name),
});

export const ResearchGroundingLifecycleV1 = oneOf(RESEARCH_LIFECYCLES);
export const ResearchGroundingSessionV1 = exact({
  type: is('research_grounding.session.v1'),
  researchId,
  contextId: id('context'),
  product: oneOf(PRODUCTS),
  binding: ResearchGroundingBindingV1,
  lifecycle: ResearchGroundingLifecycleV1,
  questionDigest: digest,
  sourceCount: count,
  claimCount: count,
  latestEventSeq: count,
  summaryDigest: nullable(digest),
  failureCode: nullable(name),
  createdAt: time,
  updatedAt: time,
  terminalAt: nullable(time),
});
export type ResearchGroundingSessionV1 = Read<typeof ResearchGroundingSessionV1>;

/** A worker cites its sources by their places in its own list. */
export const ResearchGroundingWorkerCompleteRequestV1 = exact({
  lifecycle: oneOf(['succeeded', 'failed']),
  leaseToken: text(512, 32),
  sources: list(exact(source), LIMITS.sources),
  claims: list(exact({ ...claim, sourceIndexes: list(count, LIMITS.citationsPerClaim, 1) }), LIMITS.claims),
  summaryDigest: nullable(digest),
  failureCode: nullable(name),
});
