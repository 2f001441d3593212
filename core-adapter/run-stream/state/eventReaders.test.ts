import assert from 'node:assert/strict';
import { globSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { PROGRESS_STEP_EVENT } from '../../../core-contracts/assistant-run/envelope.ts';
import { KNOWN_PROGRESS_STEP_IDS } from './assistantRunTolerance.ts';
import { readersOf } from './eventReaders.ts';

const contracts = join(import.meta.dirname, '../../../core-contracts');

// A step that nobody reads is dropped without a word, and the person never sees it.
test('every step that the contracts name has a reader', async () => {
  const named = new Map<unknown, string>();
  for (const file of globSync('**/*.ts', { cwd: contracts }).filter(one => !one.endsWith('.test.ts'))) {
    for (const [name, value] of Object.entries(await import(join(contracts, file)))) {
      if (/_STEP_IDS?$/.test(name)) for (const stepId of [value].flat()) named.set(stepId, `${name} in ${file}`);
    }
  }
  const unread = [...named.keys()].filter(
    stepId =>
      !KNOWN_PROGRESS_STEP_IDS.has(stepId) && !readersOf({ type: PROGRESS_STEP_EVENT, payload: { stepId } }).length,
  );
  assert.ok(named.size > 100, `only ${named.size} steps were found`);
  assert.deepEqual(
    unread.map(stepId => named.get(stepId)),
    [],
    'eventReaders.ts has no row for them',
  );
});
