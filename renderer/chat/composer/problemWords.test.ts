import assert from 'node:assert/strict';
import test from 'node:test';
import { wordsIn } from '../../words/useWords.ts';
import { chatWords } from '../state/chatWords.ts';
import type { Speech } from '../state/lines.ts';
import { problemWords } from './problemWords.ts';

const speech: Speech = { t: wordsIn(chatWords, 'en'), language: 'en' };

test('a message that is back says which file was refused, and that a text was too long', () => {
  const failed = { errorCode: 'attachment_failed', error: 'The file is too large.' };
  for (const [problem, words] of [
    [failed, 'Your message wasn’t sent: The file is too large.'],
    [
      { errorCode: 'http_500', error: 'VeskBrell returned HTTP 500' },
      'Your message wasn’t sent. It’s back in the field below.',
    ],
    [
      {
        errorCode: 'http_429',
        error: 'VeskBrell returned HTTP 429',
        retryAt: new Date(2026, 0, 5, 14, 32, 10).getTime(),
        unsettled: true,
      },
      'Your message wasn’t sent: There were too many requests. Send it again at 2:33 PM.',
    ],
    [
      { errorCode: 'client_rate_limit_backoff', error: 'VeskBrell is rate limited; retrying in 32s.' },
      'Your message wasn’t sent: There were too many requests. Send it again in a moment.',
    ],
    [
      { errorCode: 'core_unreachable', error: 'VeskBrell could not be reached.', wasStopped: true },
      'Your message arrived, but the connection broke, so its answer was stopped. Your text is back in the field below to send again.',
    ],
    [
      { ...failed, attachment: { name: 'notes.txt', code: 'assistant_attachment_too_large' } },
      'Your message wasn’t sent: “notes.txt” wasn’t accepted. The file is too large.',
    ],
    [
      { ...failed, markdownChunk: { code: 'assistant_attachment_too_large', chunks: 5 } },
      'Your message is too long and wasn’t sent. Shorten it, or add the text as a file.',
    ],
  ] as const) {
    assert.equal(problemWords(problem, speech), words);
  }
});
