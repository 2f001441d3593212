import assert from 'node:assert/strict';
import test from 'node:test';
import type { NativeArtifactCommand } from '../../window-contract/requests/artifactNative.ts';
import { wordsIn } from '../words/useWords.ts';
import { artifactWords } from './artifactWords.ts';
import { failureOf } from './failure.ts';

const refused = (code: string, error: string) => ({ command: null, refusal: { success: false as const, code, error } });
const ended = (command: Partial<NativeArtifactCommand>) => ({
  refusal: null,
  command: { phase: 'failed', files: { done: 0, total: 1 }, ...command } as NativeArtifactCommand,
});

test('what was not saved is told in our words first, with Core’s reason where it gives one', () => {
  const t = wordsIn(artifactWords, 'en');
  const cases = [
    [refused('core_http_503', 'VeskBrell returned HTTP 503.'), 'It wasn’t saved.', 'core_http_503'],
    [refused('quota', 'Your storage is full.'), 'It wasn’t saved. Your storage is full.', 'quota'],
    [refused('core_unreachable', 'fetch failed'), t.unreachable, null],
    [ended({ trouble: 'disk_full', files: { done: 2, total: 3 } }), `Saved only 2 of 3 files. ${t.diskFull}`, null],
  ] as const;
  for (const [way, text, code] of cases) assert.deepEqual(failureOf(way, t), { text, code });
  for (const way of [
    refused('native_dialog_cancelled', ''),
    ended({ failureCode: 'native_artifact_cancelled_by_user' }),
    ended({ phase: 'succeeded' }),
  ]) {
    assert.equal(failureOf(way, t), null);
  }
});
