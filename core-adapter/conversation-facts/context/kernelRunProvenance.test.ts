import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseContentProvenanceSourceRef } from '../messages/contentProvenance.ts';
import {
  kernelRunProvenancePath,
  readKernelContentProvenanceRecord,
  readKernelRunProvenance,
  readKernelRunProvenanceResponse,
} from './kernelRunProvenance.ts';
import { readSkillUsageStageRecord, type SkillUsageStageRecord, skillUsageHighestStage } from './skillUsage.ts';

const digest = 'ab'.repeat(32);
const at = '2026-01-01T00:00:00Z';
const toolCallId = `agent_tool_call_${'0a'.repeat(16)}`;

const text = (segments: object[], more: object = {}) => ({
  v: 1,
  segments,
  contentLength: 10,
  complete: segments.length > 0,
  contentDigest: digest,
  ...more,
});
const part = (kind: string, more: object = {}) => ({ kind, range: [0, 10], ...more });
const reply = { kind: 'final_reply', messageId: 'm', recordId: 'answer_1' };
const record = (more: object = {}) => ({
  v: 1,
  provenanceId: 'p1',
  conversationId: 'c',
  runId: 'r',
  site: 'core',
  createdAt: at,
  target: reply,
  text: text([part('model')]),
  entries: [],
  ...more,
});

test('a text says of every character where it comes from, or that it does not', () => {
  const pieces = (...ranges: [number, number][]) => ranges.map(range => part('model', { range }));
  const rows: [text: object, reads: boolean][] = [
    [text(pieces([0, 4], [4, 10])), true],
    [text(pieces([0, 4], [6, 10])), false],
    [text(pieces([0, 4], [6, 10]), { complete: false }), true],
    [text(pieces([0, 10]), { complete: false }), false],
    [text(pieces([0, 11])), false],
    [text(pieces([0, 10]), { contentDigest: `sha256:${digest}` }), false],
    [text([part('model', { sourceRef: `skill:pdf@${digest}` })]), false],
    [text([part('model', { sourceRef: null })]), true],
  ];
  for (const [sent, reads] of rows) {
    assert.equal(readKernelContentProvenanceRecord(record({ text: sent })) !== null, reads, JSON.stringify(sent));
  }
  const unregistered = (more: object) =>
    readKernelContentProvenanceRecord(record({ target: { ...reply, recordId: null }, text: text([], more) })) !== null;
  assert.deepEqual(
    [{}, { complete: true }, { contentLength: 0 }, { contentLength: 0, complete: true }].map(unregistered),
    [true, false, false, true],
  );
});

test('a record keeps to the rules of what it is about', () => {
  const result = { kind: 'tool_result', recordId: 'x', toolCallId };
  const summary = { kind: 'compaction_summary', recordId: 'x', compactionId: 'y' };
  const carryover = { ...summary, kind: 'compaction_carryover' };
  const entry = (provenance: object) => [{ part: 'plan', provenance }];
  const carried = entry({ kind: 'deterministic', inputs: ['e1'] });
  const unsaid = { ...reply, recordId: null };
  const rows: [changes: object, reads: boolean][] = [
    [{}, true],
    [{ text: text([part('system_template')]) }, false],
    [{ target: unsaid, text: text([part('system_template')]) }, true],
    [{ target: unsaid }, false],
    [{ target: unsaid, site: 'runner' }, true],
    [{ text: text([part('model', { range: [0, 4] }), part('user', { range: [4, 10] })]) }, false],
    [{ text: null }, false],
    [{ entries: carried }, false],
    [{ target: result, text: text([part('tool', { toolCallId })]) }, true],
    [{ target: result, text: text([part('tool', { toolCallId: 'another' })]) }, false],
    [{ target: result }, false],
    [{ target: summary, text: text([part('model', { field: 'summary' })]) }, true],
    [{ target: summary }, false],
    [{ target: carryover, text: null, entries: carried }, true],
    [{ target: carryover, entries: carried }, false],
    [{ target: carryover, text: null }, false],
    [{ target: carryover, text: null, entries: entry({ kind: 'deterministic' }) }, false],
    [{ target: { ...reply, toolCallId } }, false],
    [{ newer: 1 }, false],
  ];
  for (const [changes, reads] of rows) {
    assert.equal(readKernelContentProvenanceRecord(record(changes)) !== null, reads, JSON.stringify(changes));
  }
});

test('a run keeps its own records and counts the others once', () => {
  const run = { v: 1, runId: 'r', status: 'recorded' };
  const broken = record({ provenanceId: 'p2', site: 'moon' });
  const read = readKernelRunProvenance({
    ...run,
    records: [record(), record({ runId: 'q' }), broken, broken, 7, null],
  });
  assert.deepEqual([read?.records.length, read?.dropped], [1, 4]);
  assert.equal(readKernelRunProvenance({ ...run, records: [] }), null);
  assert.equal(readKernelRunProvenance({ ...run, status: 'none', records: [record()] }), null);
});

const skill = { name: 'pdf', digest };
const stage = (name: string, evidence: object, more: object = {}) => ({
  v: 1,
  stage: name,
  skill,
  runId: 'r',
  at,
  ...evidence,
  ...more,
});
const executed = { toolCallId, script: null, exitCode: null };
const delivered = { recordId: 'x', checks: ['exists'], result: 'passed' };
const stages = [
  stage('discovered', { root: 'builtin' }),
  stage('executed', executed),
  stage('instructions_read', { recordId: 'x', bodyDigest: digest }),
];

test('each stage of a skill has its own proof', () => {
  assert.deepEqual(readSkillUsageStageRecord(stages[1]), {
    skill,
    runId: 'r',
    at,
    stage: 'executed',
    evidence: executed,
  });
  const rows: [stage: object, reads: boolean][] = [
    [stage('executed', { ...executed, script: 'run.sh --all', exitCode: -255 }), true],
    [stage('executed', { ...executed, exitCode: 256 }), false],
    [stage('executed', { ...executed, script: 'a\nb' }), false],
    [stage('executed', { ...executed, root: 'builtin' }), false],
    [stage('file_produced', { fileVersionRecordId: 'x', sha256: digest }), true],
    [stage('delivery_verified', delivered), true],
    [stage('delivery_verified', { ...delivered, result: 'failed' }), false],
    [stage('delivery_verified', { ...delivered, checks: Array.from({ length: 17 }, () => 'exists') }), false],
    [stage('discovered', { root: 'builtin' }, { skill: { ...skill, name: 'a--b' } }), false],
    [stage('forgotten', {}), false],
  ];
  for (const [sent, reads] of rows) assert.equal(readSkillUsageStageRecord(sent) !== null, reads, JSON.stringify(sent));

  const read = stages.map(readSkillUsageStageRecord) as SkillUsageStageRecord[];
  assert.equal(skillUsageHighestStage(read, skill), 'executed');
  assert.equal(skillUsageHighestStage(read, { ...skill, digest: '0'.repeat(64) }), null);
});

test('the answer about a run is whole, but for stages that do not read', () => {
  const none = { runId: 'r', provenance: 'none' };
  assert.deepEqual(readKernelRunProvenanceResponse({ ok: true, ...none }), none);
  assert.equal(readKernelRunProvenanceResponse({ ok: true, ...none, more: 1 }), null);

  const run = { v: 1, runId: 'r', status: 'recorded', records: [record()] };
  const usage = { stages: [...stages, null], highest: [{ ...skill, stage: 'executed' }], truncated: false };
  const answer = (skillUsage: object = usage, of: object = run) =>
    readKernelRunProvenanceResponse({ ok: true, runId: 'r', provenance: 'recorded', record: of, skillUsage });
  const read = answer();
  assert.ok(read?.provenance === 'recorded');
  assert.deepEqual(
    [read.record.records.length, read.stages.length, read.droppedStages, read.highest],
    [1, 3, 1, usage.highest],
  );
  const empty = { v: 1, runId: 'r', status: 'none', records: [] };
  assert.ok(answer(usage, empty));
  assert.equal(answer({ ...usage, stages: [] }, empty), null);
  assert.equal(answer({ ...usage, highest: [{ ...skill, name: '', stage: 'executed' }] }), null);
  assert.equal(answer(usage, { ...run, runId: 'q' }), null);

  assert.equal(kernelRunProvenancePath('r1'), '/api/chat/runs/r1/kernel-provenance');
  assert.equal(kernelRunProvenancePath('r/1'), null);
});

test('the source of content is a skill or a tool', () => {
  const cases: [ref: unknown, read: object | null][] = [
    [`skill:make-pdf@${digest}`, { kind: 'skill', name: 'make-pdf', digest }],
    [`mcp:files.one/read_all@${digest}`, { kind: 'mcp', serverId: 'files.one', tool: 'read_all', toolVersion: digest }],
    [`skill:Make@${digest}`, null],
    [`skill:${'a'.repeat(400)}@${digest}`, null],
    [7, null],
  ];
  for (const [ref, read] of cases)
    assert.deepEqual(parseContentProvenanceSourceRef(ref), read && { ...read, ref }, JSON.stringify(ref));
});
