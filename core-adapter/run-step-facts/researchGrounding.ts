/**
 * The research of one run: a session, the sources that it found, and what it claims of them. All of it must belong to
 * each other and to the session that is signed in, or nothing of it is read.
 */
import { PRODUCT } from '../../core-contracts/account/values.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../core-contracts/headers.ts';
import { isRecord, type JsonRecord, nullable, type Reader, where } from '../../shared/reading/read.ts';
import { canonical, count, digest, id, text } from '../../shared/reading/values.ts';
import type { ProductContext } from '../core-access/productContext.ts';

const LIFECYCLES = ['queued', 'researching', 'synthesizing', 'succeeded', 'failed', 'cancelled'] as const;
const CONFIDENCES = ['high', 'medium', 'low', 'unknown'] as const;
type Context = Pick<ProductContext, 'contextId'>;

const words = canonical(8_192);
const optionalWords = nullable(words);
const researchId = id('research');
const date = where(text(64), sent => !Number.isNaN(Date.parse(sent)));
const optionalDate = nullable(date);
const optionalDigest = nullable(digest);

function check(holds: boolean, message: string): asserts holds {
  if (!holds) throw new Error(message);
}

/** A record with exactly these keys. */
function exactly<const Key extends string>(value: unknown, what: string, keys: readonly Key[]): Record<Key, unknown> {
  check(isRecord(value), `Research ${what} is invalid.`);
  const whole = Object.keys(value).length === keys.length && keys.every(key => Object.hasOwn(value, key));
  check(whole, `Research ${what} shape is invalid.`);
  return value as Record<Key, unknown>;
}

function member<T>(read: Reader<T>, value: unknown, label: string): T {
  const got = read(value);
  if (got === undefined) throw new Error(`${label} is invalid.`);
  return got;
}

function word<const T extends string>(members: readonly T[], value: unknown, label: string, what: string): T {
  const sent = member(words, value, label);
  const found = members.find(one => one === sent);
  check(found !== undefined, `Research ${what} is invalid.`);
  return found;
}

const SESSION = [
  'type',
  'researchId',
  'contextId',
  'product',
  'binding',
  'lifecycle',
  'questionDigest',
  'sourceCount',
  'claimCount',
  'latestEventSeq',
  'summaryDigest',
  'failureCode',
  'createdAt',
  'updatedAt',
  'terminalAt',
] as const;

function sessionOf(value: unknown, { contextId }: Context) {
  const sent = exactly(value, 'session', SESSION);
  const type = 'research_grounding.session.v1';
  const own = sent.type === type && sent.product === PRODUCT && sent.contextId === contextId;
  check(own, 'Research session is outside the current VeskBrell context.');
  const ofResearch = member(researchId, sent.researchId, 'researchId');
  const binding = exactly(sent.binding, 'binding', ['domain', 'runId', 'artifactId', 'artifactVersionId']);
  check(binding.domain === 'assistant', 'Research binding is not Assistant-owned.');
  const lifecycle = word(LIFECYCLES, sent.lifecycle, 'research lifecycle', 'lifecycle');
  return Object.freeze({
    type,
    researchId: ofResearch,
    contextId,
    product: PRODUCT,
    binding: Object.freeze({
      domain: 'assistant',
      runId: member(optionalWords, binding.runId, 'runId'),
      artifactId: member(optionalWords, binding.artifactId, 'artifactId'),
      artifactVersionId: member(optionalWords, binding.artifactVersionId, 'artifactVersionId'),
    }),
    lifecycle,
    questionDigest: member(digest, sent.questionDigest, 'question digest'),
    sourceCount: member(count, sent.sourceCount, 'source count'),
    claimCount: member(count, sent.claimCount, 'claim count'),
    latestEventSeq: member(count, sent.latestEventSeq, 'event sequence'),
    summaryDigest: member(optionalDigest, sent.summaryDigest, 'summary digest'),
    failureCode: member(optionalWords, sent.failureCode, 'failure code'),
    createdAt: member(date, sent.createdAt, 'createdAt'),
    updatedAt: member(date, sent.updatedAt, 'updatedAt'),
    terminalAt: member(optionalDate, sent.terminalAt, 'terminalAt'),
  });
}
export type ResearchSession = ReturnType<typeof sessionOf>;

const SOURCE = [
  'type',
  'sourceId',
  'researchId',
  'uri',
  'title',
  'publisher',
  'retrievedAt',
  'contentDigest',
  'excerpt',
] as const;
const uriText = canonical(2_048);
const title = canonical(512);
const orEmpty = (value: unknown) => (typeof value === 'string' ? value : '');

function sourceOf(value: unknown) {
  const sent = exactly(value, 'source', SOURCE);
  const uri = member(uriText, sent.uri, 'source URI');
  const { protocol, username, password, hash } = new URL(uri);
  const open = protocol === 'https:' && username === '' && password === '' && hash === '';
  check(open, 'Research source URI is invalid.');
  return Object.freeze({
    type: 'research_grounding.source.v1',
    sourceId: member(words, sent.sourceId, 'sourceId'),
    researchId: member(words, sent.researchId, 'researchId'),
    uri,
    title: member(title, sent.title, 'source title'),
    publisher: orEmpty(sent.publisher),
    retrievedAt: member(date, sent.retrievedAt, 'retrievedAt'),
    contentDigest: member(digest, sent.contentDigest, 'content digest'),
    excerpt: orEmpty(sent.excerpt),
  });
}

const CLAIM = ['type', 'claimId', 'researchId', 'ordinal', 'statement', 'confidence', 'citationIds'] as const;

function claimOf(value: unknown, sourceIds: ReadonlySet<unknown>) {
  const sent = exactly(value, 'claim', CLAIM);
  const { citationIds } = sent;
  const cited = Array.isArray(citationIds) && citationIds.every(cited => sourceIds.has(cited));
  check(cited, 'Research citations are invalid.');
  const confidence = word(CONFIDENCES, sent.confidence, 'confidence', 'confidence');
  return Object.freeze({
    type: 'research_grounding.claim.v1',
    claimId: member(words, sent.claimId, 'claimId'),
    researchId: member(words, sent.researchId, 'researchId'),
    ordinal: member(count, sent.ordinal, 'claim ordinal'),
    statement: member(words, sent.statement, 'claim statement'),
    confidence,
    citationIds: Object.freeze([...(citationIds as string[])]),
  });
}

export function parseVeskBrellResearchHydrate(answer: unknown, context: Context) {
  const { ok, research } = exactly(answer, 'response', ['ok', 'research']);
  check(ok === true, 'Research response is not successful.');
  const type = 'research_grounding.hydrate.v1';
  const sent = exactly(research, 'hydrate', ['type', 'session', 'sources', 'claims']);
  check(
    sent.type === type && Array.isArray(sent.sources) && Array.isArray(sent.claims),
    'Research hydrate is invalid.',
  );
  const session = sessionOf(sent.session, context);
  const sources = sent.sources.map(sourceOf);
  const sourceIds = new Set<unknown>(sources.map(source => source.sourceId));
  const claims = (sent.claims as unknown[]).map(claim => claimOf(claim, sourceIds));
  const together = [...sources, ...claims].every(fact => fact.researchId === session.researchId);
  check(together, 'Research facts are bound to a different session.');
  return Object.freeze({ type, session, sources: Object.freeze(sources), claims: Object.freeze(claims) });
}

export interface ResearchClientOptions {
  /** Sends one request and gives the decoded answer. */
  transport(
    path: string,
    request?: { method: 'POST'; headers: Record<string, string>; body: string },
  ): Promise<unknown>;
  /** That of the moment when an answer comes. */
  context(): Context;
  basePath?: string;
}

export interface ResearchBinding {
  runId: string;
  artifactId?: string;
  artifactVersionId?: string;
}

export function createVeskBrellResearchClient({
  transport,
  context,
  basePath = '/api/research',
}: ResearchClientOptions) {
  const pathOf = (id: string) => `${basePath}/${encodeURIComponent(id)}`;
  const json = { 'Content-Type': 'application/json' };
  function started(answer: unknown, what: string): ResearchSession {
    check(isRecord(answer), `Research ${what} response is invalid.`);
    check(answer['ok'] === true, `Research ${what} failed.`);
    return sessionOf((answer as JsonRecord)['session'], context());
  }
  return Object.freeze({
    async create(question: string, { runId, artifactId, artifactVersionId }: ResearchBinding) {
      const binding = {
        domain: 'assistant',
        runId,
        artifactId: artifactId ?? null,
        artifactVersionId: artifactVersionId ?? null,
      };
      // Pages without a secure origin have no random ids.
      const key = globalThis.crypto?.randomUUID?.() ?? String(Date.now());
      const headers = { ...json, [IDEMPOTENCY_KEY_HEADER]: key };
      const body = JSON.stringify({ question, binding });
      return started(await transport(basePath, { method: 'POST', headers, body }), 'create');
    },
    hydrate: async (id: string) => parseVeskBrellResearchHydrate(await transport(pathOf(id)), context()),
    async cancel(id: string) {
      return started(await transport(`${pathOf(id)}/cancel`, { method: 'POST', headers: json, body: '{}' }), 'cancel');
    },
  });
}
