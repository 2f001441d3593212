import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createVeskBrellResearchClient, parseVeskBrellResearchHydrate } from './researchGrounding.ts';

const hex = 'a'.repeat(32);
const researchId = `research_${hex}`;
const at = '2026-07-01T00:00:00Z';
const context = { contextId: 'context_1' };
const session = {
  type: 'research_grounding.session.v1',
  researchId,
  contextId: 'context_1',
  product: 'veskbrell',
  binding: { domain: 'assistant', runId: 'r1', artifactId: null, artifactVersionId: null },
  lifecycle: 'succeeded',
  questionDigest: hex + hex,
  sourceCount: 1,
  claimCount: 1,
  latestEventSeq: 4,
  summaryDigest: null,
  failureCode: null,
  createdAt: at,
  updatedAt: at,
  terminalAt: null,
};
const source = {
  type: 'research_grounding.source.v1',
  sourceId: 's1',
  researchId,
  uri: 'https://example.test/a',
  title: 'A',
  publisher: 'B',
  retrievedAt: at,
  contentDigest: hex + hex,
  excerpt: '',
};
const claim = {
  type: 'research_grounding.claim.v1',
  claimId: 'c1',
  researchId,
  ordinal: 1,
  statement: 'So it is.',
  confidence: 'high',
  citationIds: ['s1'],
};
const answer = (of: { session?: object; source?: object; claim?: object } = {}) => ({
  ok: true,
  research: {
    type: 'research_grounding.hydrate.v1',
    session: { ...session, ...of.session },
    sources: [{ ...source, ...of.source }],
    claims: [{ ...claim, ...of.claim }],
  },
});
const read = (sent: unknown) => parseVeskBrellResearchHydrate(sent, context);

test('research reads whole, or says what is wrong with it', () => {
  const { ok: _, research } = answer();
  assert.deepEqual(read(answer()), research);
  assert.equal(read(answer({ source: { publisher: null } })).sources[0]?.publisher, '');
  assert.deepEqual(read(answer({ claim: { citationIds: [] } })).claims[0]?.citationIds, []);
  const { terminalAt: __, ...unended } = session;
  for (const [sent, message] of [
    [{ ...answer(), more: 1 }, 'Research response shape is invalid.'],
    [answer({ session: { more: 1 } }), 'Research session shape is invalid.'],
    [{ ok: true, research: { ...research, session: unended } }, 'Research session shape is invalid.'],
    [answer({ session: { contextId: 'context_2' } }), 'Research session is outside the current VeskBrell context.'],
    [answer({ session: { lifecycle: 7 } }), 'research lifecycle is invalid.'],
    [answer({ session: { lifecycle: 'new' } }), 'Research lifecycle is invalid.'],
    [answer({ session: { failureCode: 'x ' } }), 'failure code is invalid.'],
    [answer({ source: { uri: 'http://example.test/' } }), 'Research source URI is invalid.'],
    [answer({ source: { uri: 'https://example.test/#a' } }), 'Research source URI is invalid.'],
    [answer({ source: { uri: 'https://me@example.test/' } }), 'Research source URI is invalid.'],
    [answer({ source: { title: 'x'.repeat(513) } }), 'source title is invalid.'],
    [answer({ claim: { citationIds: ['s2'] } }), 'Research citations are invalid.'],
    [answer({ source: { researchId: 'other' } }), 'Research facts are bound to a different session.'],
  ] as const) {
    assert.throws(() => read(sent), { message });
  }
});

test('research is started, read and cancelled along one path', async () => {
  const asked: unknown[][] = [];
  const client = createVeskBrellResearchClient({
    context: () => context,
    async transport(...request) {
      asked.push(request);
      return request[1] ? { ok: true, session } : answer();
    },
  });
  assert.equal((await client.create('Is it?', { runId: 'r1' })).researchId, researchId);
  assert.equal((await client.hydrate('a/b')).claims.length, 1);
  await client.cancel(researchId);
  const [create] = asked as [[string, { headers: Record<string, string>; body: string }]];
  const { runId } = JSON.parse(create[1].body).binding;
  assert.deepEqual([create[0], runId, create[1].headers['Idempotency-Key']?.length], ['/api/research', 'r1', 36]);
  assert.deepEqual(asked[1], ['/api/research/a%2Fb']);
  assert.equal(asked[2]?.[0], `/api/research/${researchId}/cancel`);
  const refusing = createVeskBrellResearchClient({ context: () => context, transport: async () => ({ ok: false }) });
  await assert.rejects(refusing.cancel(researchId), { message: 'Research cancel failed.' });
});
