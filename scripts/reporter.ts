// Prints what failed, and one closing line: a passing run stays short.
import { appendFileSync } from 'node:fs';
import { relative } from 'node:path';
import type { TestEvent } from 'node:test/reporters';
import { inspect } from 'node:util';

/** Stands in the list of failed files when all that did not pass was left out. */
export const NOTHING_FAILED = 'nothing';

export default async function* report(events: AsyncIterable<TestEvent>) {
  let passed = 0;
  let failed = 0;
  let leftOut = 0;
  const list = process.env['TEST_FAILED_FILES'];
  for await (const { type, data } of events) {
    if (type === 'test:stdout' || type === 'test:stderr') yield data.message;
    if (type === 'test:pass' && data.details.type !== 'suite' && !data.skip && !data.todo) passed++;
    if (type !== 'test:fail') continue;
    const error = data.details.error as Error & { failureType?: string };
    if (error.failureType === 'subtestsFailed') continue;
    const cause = error.cause instanceof Error ? error.cause : error;
    // On Electron itself some journeys need more than it offers, and say so.
    const [, why] = /^Left out: (.*)/.exec(cause.message) ?? [];
    if (why) {
      leftOut++;
      yield `Left out: ${data.name}\n  ${why}\n`;
      continue;
    }
    failed++;
    if (data.file && list) appendFileSync(list, `${data.file}\n`);
    const place = data.file ? `${relative(process.cwd(), data.file)}:${data.line ?? 0}` : '';
    yield `\n✖ ${data.name}  ${place}\n${inspect(error.cause ?? error, { colors: false, depth: 8 })}\n`;
  }
  if (leftOut > 0 && failed === 0 && list) appendFileSync(list, NOTHING_FAILED);
  yield `${passed} passed, ${failed} failed${leftOut > 0 ? `, ${leftOut} left out` : ''}\n`;
}
