import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  normalizeBrainMemoryCitation as citation,
  normalizeBrainMemoryCitationQualitySignal as quality,
} from './citations.ts';
import { normalizeBrainMemoryContextAttachment as context } from './context.ts';
import * as gates from './gates.ts';
import * as proposals from './proposals.ts';
import {
  normalizeBrainMemoryPersonalContextCard as card,
  normalizeBrainMemoryTypedLink as link,
} from './references.ts';
import * as words from './vocabulary.ts';

const rows = (cases: [got: unknown, expected: unknown][]) => {
  for (const [got, expected] of cases) assert.deepStrictEqual(got, expected);
};

test('every list of words has a fallback of its own', () => {
  const approval = words.normalizeBrainMemoryGraphWriterApprovalState;
  rows([
    [
      [' Source-List ', 'sourceList', 'SOURCE LIST'].map(name => words.normalizeBrainMemoryCitationDisplayMode(name)),
      ['source_list', 'source_list', 'source_list'],
    ],
    [words.normalizeBrainMemoryConfidence('confirmed'), 'verified'],
    [words.normalizeBrainMemoryConfidence('odd'), undefined],
    [words.normalizeBrainMemoryScope('odd'), 'user'],
    [words.normalizeBrainMemorySourceType('odd'), 'system'],
    [words.normalizeBrainMemoryUserFactKind('constructor'), 'custom'],
    [words.normalizeBrainMemoryWriteOperation(null), 'upsert'],
    [
      [approval('odd', 'ready'), approval('odd', 'candidate'), approval('odd')],
      ['gated', 'proposed', 'gated'],
    ],
    [
      ['release-checklist', 'core-contract-check', 'engine-warmup', 'platform-release', 'x'].map(
        words.inferGraphWriterOwnerThread,
      ),
      ['release-safety', 'vesk-core', 'runtime-engine', 'release-safety', 'unknown'],
    ],
  ]);
});

test('citations, links and cards', () => {
  const { confidence, confidenceScore } = citation({ confidence: 0.8 });
  const reference = { id: 'm', kind: 'entity', title: 'Ada', summary: 'Builds engines' };
  rows([
    [
      [confidence, confidenceScore],
      [undefined, 0.8],
    ],
    [citation({ sourceId: 's' }).quality?.quality, 'partial'],
    [citation({}).quality?.quality, 'missing'],
    [citation({ uri: 'u', quote: 'q', confidence: 'strong' }).quality?.quality, 'good'],
    [citation({ display: ' Wiki ' }).display, { label: 'Wiki', displayText: 'Wiki', mode: 'inline', metadata: {} }],
    [citation({ display: { mode: '', displayMode: 'card' } }).display?.mode, 'card'],
    [quality({ stale: 'yes' })?.quality, 'missing'],
    [quality({}), undefined],
    [link({ linkType: 'knows', subject: { id: 'a' } }), null],
    [link({ linkType: 'knows', object: { name: 'b' } })?.predicate, 'knows'],
    [card({ reference })?.kind, 'unknown'],
    [card({ reference, kind: 'human' })?.kind, 'person'],
    [card({ title: 'Ada' }), null],
    [card({ title: 'Ada', id: 'a', compiledTruth: { summary: 's' } }), null],
  ]);
});

test('changes are proposed, with where they come from', () => {
  const fact = proposals.normalizeBrainMemoryUserFactCandidate;
  const intent = proposals.normalizeBrainMemoryWriteIntent;
  const works = { predicate: 'works_at', value: 'Acme' };
  const stated = fact({ subject: { name: 'Ada' }, ...works, provenance: [] })!;
  const timeline = [{ text: 'Moved' }];
  const { content, scope, operation, status, source, review } = intent({ timeline })!;
  rows([
    [stated.statement, 'Ada works_at Acme'],
    [
      stated.provenance.map(({ evidenceText, evidenceKind }) => [evidenceText, evidenceKind]),
      [['Ada works_at Acme', 'self_described']],
    ],
    [fact({ subject: { id: 'x' }, ...works })?.statement, 'Unknown works_at Acme'],
    [fact({ scope: 'user' }), null],
    [
      [content, scope, operation, status, source.sourceType, review],
      ['Moved', 'user', 'upsert', 'proposed', 'system', undefined],
    ],
    [
      [intent({ timeline, id: 'i' })?.review?.status, intent({ timeline, id: 'i' })?.review?.requiredBeforeApply],
      ['proposed', true],
    ],
    [intent({ timeline, review: { requiredBeforeApply: 'no' } })?.review?.requiredBeforeApply, false],
    [intent({ title: 'x' }), null],
    [proposals.normalizeBrainMemoryRollbackIntent({ targetIds: [' ', null] }), undefined],
    [proposals.normalizeBrainMemoryRelationshipCandidate({ links: [{ toId: 'x' }] }), null],
  ]);
});

test('no record switches the machinery of memory on', () => {
  const on = {
    enabled: true,
    commitAllowed: true,
    graphWriteEnabled: true,
    workerStarted: true,
    productionEnabled: true,
  };
  const metadata = { directGraphWrite: true, commitAllowed: true, productionGraphMutation: true, daemonStarted: true };
  const writer = gates.normalizeBrainMemoryGraphWriterGateContract({
    ...on,
    metadata,
    productionState: 'approved_for_production',
  })!;
  const plan = gates.normalizeBrainMemoryGraphWriterOperationPlan({ ...on, metadata, status: 'committed', gate: on })!;
  const worker = gates.normalizeBrainMemoryMaintenanceWorkerGateContract({ ...on, metadata, conditions: ['c'] })!;
  const refresh = gates.normalizeBrainMemoryEmbeddingRefreshPlan({ ...on, productionRefreshEnabled: true })!;
  const commit = gates.normalizeBrainMemoryGraphWriterCommitGate(null);
  const dryRun = gates.normalizeBrainMemoryGraphWriterDryRunResult;
  const links = [
    { linkType: 'a', toId: 'b' },
    { linkType: 'a', toId: 'c' },
  ];
  const changes = { links, writeIntents: [{ content: 'x' }] };
  const condition = gates.normalizeBrainMemoryGraphWriterGateCondition;
  const vector = gates.normalizeBrainMemoryVectorBackendContract({ kind: 'postgres', status: 'enabled' })!.capability;
  rows([
    [
      [writer.enabled, writer.graphWriteEnabled, writer.writerStarted, writer.approvalState],
      [false, false, false, 'production_enabled'],
    ],
    [writer.metadata.directGraphWrite, false],
    [gates.normalizeBrainMemoryGraphWriterGateContract({ status: 'ok' })?.approvalState, 'gated'],
    [gates.normalizeBrainMemoryGraphWriterGateContract({ status: 'candidate_only' })?.approvalState, 'proposed'],
    [
      [plan.approvalState, plan.commitGate.commitAllowed, plan.commitGate.productionEnabled],
      ['production_enabled', false, false],
    ],
    [plan.metadata.productionGraphMutation, false],
    [
      [worker.workerStarted, worker.daemonStarted, worker.metadata.daemonStarted, worker.requiredConditions],
      [false, false, false, ['c']],
    ],
    [
      [refresh.enabled, refresh.productionRefreshEnabled],
      [false, false],
    ],
    [
      [commit.approvalState, commit.commitAllowed, commit.killSwitchRequired],
      ['gated', false, true],
    ],
    [dryRun(changes)?.wouldWriteCount, 3],
    [dryRun({ ...changes, write_count: '0' })?.wouldWriteCount, 0],
    [condition({ name: 'release-signoff' }).ownerThread, 'release-safety'],
    [condition({}), { conditionId: 'unknown', satisfied: false, required: true, ownerThread: 'unknown', metadata: {} }],
    [
      [vector.kind, vector.status, vector.backendId],
      ['pgvector', 'write_enabled', 'unknown'],
    ],
  ]);
});

test('what the model reads of memory', () => {
  const citationDisplay = ['Wiki', 'CRM', {}, 'Mail'];
  const team = { id: 'm', kind: 'entity', title: 'Data team', summary: 'Owns the reporting stack', citationDisplay };
  const plain = { id: 'n', summary: 'Likes tea', citations: [{ sourceId: 's' }] };
  const text = context({ references: [team, plain, { id: 'dropped' }] }).modelVisibleText;
  assert.deepStrictEqual(text.split('\n'), [
    '## Brain Memory',
    '1. [entity] Data team: Owns the reporting stack [sources: Wiki, CRM]',
    '2. [unknown] Likes tea [sources: s]',
  ]);
  assert.equal(context({ references: Array(13).fill(plain) }).modelVisibleText.split('\n').length, 13);
  assert.equal(context({ references: [plain], modelVisibleText: 'as sent' }).modelVisibleText, 'as sent');
  const empty = context(undefined);
  const { usedGraph, usedVector, usedKeyword } = empty.retrieval;
  assert.deepStrictEqual(
    [empty.type, empty.modelVisibleText, usedGraph, usedVector, usedKeyword],
    ['brain_memory.context', '', false, false, false],
  );
  assert.deepStrictEqual(
    ['graphWriterPlan' in empty, context({ retrieval: { usedGraph: 'false' } }).retrieval.usedGraph],
    [false, true],
  );
});
