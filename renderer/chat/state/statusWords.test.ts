import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Language } from '../../state/settings.ts';
import { wordsIn } from '../../words/useWords.ts';
import { chatWords } from './chatWords.ts';
import type { LiveRun } from './liveRun.ts';
import { statusOf } from './statusWords.ts';

test('the last line of an answer is in the language of the window', () => {
  const shown = (label: string, language: Language) => {
    const run = { steps: [{ progressSeq: 1, label }] } as unknown as LiveRun;
    return statusOf(run, { t: wordsIn(chatWords, language), language }).text;
  };
  const { working } = wordsIn(chatWords, 'zh');
  assert.deepEqual(
    [shown('Answer started', 'en'), shown('Answer started', 'zh'), shown('开始回答', 'zh')],
    ['Answer started', working, '开始回答'],
  );
});
