// Prints what failed, and one closing line: a passing run stays short.
import { appendFileSync } from 'node:fs';
import { relative } from 'node:path';
import type { TestEvent } from 'node:test/reporters';
import { inspect } from 'node:util';

export default async function* report(events: AsyncIterable<TestEvent>) {
  let passed = 0;
  let failed = 0;
  for await (const { type, data } of events) {
    if (type === 'test:stdout' || type === 'test:stderr') yield data.message;
    if (type === 'test:pass' && data.details.type !== 'suite' && !data.skip && !data.todo) passed++;
    if (type !== 'test:fail') continue;
    const error = data.details.error as Error & { failureType?: string };
    if (error.failureType === 'subtestsFailed') continue;
    failed++;
    if (data.file && process.env['TEST_FAILED_FILES'])
      appendFileSync(process.env['TEST_FAILED_FILES'], `${data.file}\n`);
    const place = data.file ? `${relative(process.cwd(), data.file)}:${data.line ?? 0}` : '';
    yield `\n✖ ${data.name}  ${place}\n${inspect(error.cause ?? error, { colors: false, depth: 8 })}\n`;
  }
  yield `${passed} passed, ${failed} failed\n`;
}
