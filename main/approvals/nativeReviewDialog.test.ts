import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testReview } from '../../core-contracts/approvals/testing/testReview.ts';
import { nativeReviewDialogOptions, nativeReviewFitsInline, nativeReviewParamsHtml } from './nativeReviewDialog.ts';

/** Parameters whose text has just so many characters and lines. */
const params = (chars: number, lines: number) => {
  const values = Array<string>(lines - 2).fill('');
  const spare = chars - JSON.stringify(values, null, 2).length;
  return { fullParams: values.map((_, at) => (at === 0 ? 'x'.repeat(spare) : '')) };
};

test('the whole review stands in the box, line for line', () => {
  const review = testReview({
    object: 'a.txt\nUndo: Can be undone\u202E',
    recoverable: 'not_recoverable',
    recoverableNote: 'No copy is kept.',
    aiNote: { source: 'model', text: 'I tidy up.' },
  });
  const { buttons, options } = nativeReviewDialogOptions(review);
  assert.deepEqual(buttons, ['cancel', 'approve']);
  assert.equal(
    options.detail,
    `Check the action you are approving (provided by VeskBrell, not by the chat window):

Object: a.txt Undo: Can be undone
Undo: Cannot be undone — No copy is kept.
Runs as: this computer

Full parameters:
{
  "path": "report.txt"
}

AI note (the model's own description — not a fact, for reference only):
I tidy up.

This only takes effect when you confirm it yourself on this computer. If you did not start this, choose Cancel.`,
  );
  const { detail: _, ...box } = options;
  assert.deepEqual(box, {
    type: 'warning',
    title: 'VeskBrell security confirmation',
    message: 'Open a file',
    buttons: ['Cancel', 'Approve'],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  });
});

test('what does not fit has to be viewed before it can be approved', () => {
  assert.equal(nativeReviewFitsInline(testReview(params(1200, 40))), true);
  assert.equal(nativeReviewFitsInline(testReview(params(1201, 40))), false);
  assert.equal(nativeReviewFitsInline(testReview(params(1200, 41))), false);
  const long = testReview({ destination: 'd'.repeat(401), fullParams: { a: 1 } });
  const before = nativeReviewDialogOptions(long, 'zh-CN');
  assert.deepEqual(before.buttons, ['cancel', 'view']);
  assert.ok(before.options.detail?.includes(`目的地: ${'d'.repeat(400)}（未完，完整内容见“查看完整参数”）\n`));
  const after = nativeReviewDialogOptions(long, 'en', true);
  assert.deepEqual(after.options.buttons, ['Cancel', 'View full parameters', 'Approve']);
  assert.ok(after.options.detail?.includes('You viewed the full parameters.'));
  assert.ok(nativeReviewParamsHtml(long).html.includes(`<dd>${'d'.repeat(401)}</dd>`));
});

test('nothing in a review becomes markup', () => {
  const evil = `</pre><a href='x'>&"`;
  const fullParams = { evil };
  const note = { source: 'model', text: evil } as const;
  const { html } = nativeReviewParamsHtml(
    testReview({ object: evil, fullParams, aiNote: note, actionLabel: { zh: evil, en: evil } }),
  );
  assert.equal(html.split('<a ').length, 2);
  assert.equal(html.split('&lt;/pre&gt;&lt;a href=&#39;x&#39;&gt;&amp;').length, 5);
});
