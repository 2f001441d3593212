import assert from 'node:assert/strict';
import test from 'node:test';
import { readAssistantRunKernelReadPlane } from '../../../core-adapter/run-step-facts/kernel/kernelReadPlane.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { keepKernelRow, kernelReadPlane } from '../../../stand-ins/core/runs/kernelRecords.ts';
import { media } from '../../../stand-ins/core/runs/mediaScript.ts';
import type { Run } from '../../../stand-ins/core/runs/run.ts';
import { wordsIn } from '../../words/useWords.ts';
import { chatWords } from '../state/chatWords.ts';
import type { Speech } from '../state/lines.ts';
import { kernelEntries } from './kernelLines.ts';
import { madeMedia } from './madeMedia.ts';

const speech: Speech = { t: wordsIn(chatWords, 'en'), language: 'en' };
const id = (prefix: string, name: string | number = '') =>
  `${prefix}_${Buffer.from(`${name}`).toString('hex').padEnd(32, '0').slice(0, 32)}`;

test('an answer brings what its tools made, and says what could not be kept', () => {
  const run = { run: { runId: id('run'), status: 'succeeded', lastSeq: 1 }, events: [], calls: [] } as unknown as Run;
  const written = new Map<string, number>();
  const turn = { id, chinese: false, runId: run.run.runId, now: () => '2026-01-01T00:00:00Z' };
  for (const step of media(turn as never)) {
    if ('attaches' in step) written.set(step.attaches.attachmentId, step.attaches.bytes.length);
    if ('kernel' in step) keepKernelRow(run, step.kernel, structuredClone(step.row) as JsonRecord, turn.now());
  }
  const plane = readAssistantRunKernelReadPlane({ ok: true, ...kernelReadPlane(run), kernel: true });
  const { files, notKept } = madeMedia(plane, speech);
  assert.deepEqual(
    files.map(({ name, mimeType }) => [name, mimeType]),
    [
      ['hills-small.png', 'image/png'],
      ['melody.wav', 'audio/wav'],
    ],
  );
  assert.deepEqual(new Map(files.map(({ attachmentId, size }) => [attachmentId, size])), written);
  assert.deepEqual(notKept, ['“film-4k.mp4” was not kept: it is too large.']);
  const details = kernelEntries(plane, '', speech).flatMap(({ view }) => (view.type === 'line' ? view.details : []));
  assert.deepEqual(details, [
    { type: 'text', text: 'hills-small.png · 600 × 400' },
    { type: 'text', text: 'melody.wav · 6 s' },
  ]);
});
