import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepFeedback } from '../testing/stepFeedback.ts';
import { isAssistantRunStepFeedbackToolStepId, readStepFeedbackFact } from './stepFeedback.ts';

const [file] = stepFeedback.files;
const files = (...changes: object[]) => ({ files: changes.map(change => ({ ...file, ...change })) });
const { lint: _, ...twoChecks } = stepFeedback.checks;
const { errors: __, ...fewerCounts } = stepFeedback.counts;

const cases: [name: string, more: object, reads: boolean][] = [
  ['a check that ran', {}, true],
  ['no check, with its reason', { available: false, reason: 'no_device' }, true],
  ['no check, without a reason', { available: false }, false],
  ['an unknown reason', { available: false, reason: 'mood' }, false],
  ['a sixth key', { message: 'x' }, false],
  ['a missing count', { counts: fewerCounts }, false],
  ['a missing check', { checks: twoChecks }, false],
  ['an unknown state of a check', { checks: { ...stepFeedback.checks, lint: 'maybe' } }, false],
  ['32 files', files(...Array(32).fill({})), true],
  ['33 files', files(...Array(33).fill({})), false],
  ['a file without a name, with references', files({ label: null, language: null, referencedBy: 0 }), true],
  ['one file that does not read', files({}, { referencedBy: -1 }), false],
  ['a first error', files({ firstError: { line: 1, column: 0 } }), true],
  ['a first error with its words', files({ firstError: { line: 1, column: 0, message: 'x' } }), false],
  ['too many lines', files({ linesAdded: 1_000_001 }), false],
];
for (const [name, more, reads] of cases) {
  const sent = { ...stepFeedback, ...more };
  test(`feedback with ${name}`, () => assert.deepEqual(readStepFeedbackFact(sent), reads ? sent : null));
}

test('only steps that write files carry feedback', () => {
  assert.equal(isAssistantRunStepFeedbackToolStepId('tool.project.file_batch'), true);
  assert.equal(isAssistantRunStepFeedbackToolStepId('tool.project.delete_file'), false);
});
