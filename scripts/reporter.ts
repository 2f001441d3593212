// Prints what failed, and gives one closing line: a passing run stays short.
import { relative } from 'node:path';
import type { TestEvent } from 'node:test/reporters';
import { inspect } from 'node:util';

export interface Told {
  /** The files in which something failed. */
  failed: Set<string>;
  /** How long each file took. */
  tookMs: Map<string, number>;
  closing: string;
}

export async function report(events: AsyncIterable<TestEvent>): Promise<Told> {
  const told: Told = { failed: new Set(), tookMs: new Map(), closing: '' };
  const here = (file: string) => relative(process.cwd(), file);
  let passed = 0;
  let failed = 0;
  let leftOut = 0;
  /** Files with a test in which another one failed. */
  const around = new Set<string>();
  let hasFailedOutside = false;
  for await (const { type, data } of events) {
    if (type === 'test:stdout' || type === 'test:stderr') process.stdout.write(data.message);
    if (type === 'test:summary' && data.file) told.tookMs.set(here(data.file), data.duration_ms);
    if (type === 'test:pass' && data.details.type !== 'suite' && !data.skip && !data.todo) passed++;
    if (type !== 'test:fail') continue;
    const error = data.details.error as Error & { failureType?: string };
    if (error.failureType === 'subtestsFailed') {
      if (data.file) around.add(here(data.file));
      continue;
    }
    const cause = error.cause instanceof Error ? error.cause : error;
    // On Electron itself some journeys need more than it offers, and say so.
    const [, why] = /^Left out: (.*)/.exec(cause.message) ?? [];
    if (why) {
      leftOut++;
      console.log(`Left out: ${data.name}\n  ${why}`);
      continue;
    }
    failed++;
    if (data.file && /\.test\.tsx?$/.test(data.file)) told.failed.add(here(data.file));
    else hasFailedOutside = true;
    const place = data.file ? `${here(data.file)}:${data.line ?? 0}` : '';
    console.log(`\n✖ ${data.name}  ${place}\n${inspect(error.cause ?? error, { colors: false, depth: 8 })}`);
  }
  // A test that stands in a function of its own has failed in the file that called it.
  if (hasFailedOutside) for (const file of around) told.failed.add(file);
  if (failed > 0 && told.failed.size === 0) told.failed.add('a file that nobody named');
  told.closing = `${passed} passed, ${failed} failed${leftOut > 0 ? `, ${leftOut} left out` : ''}`;
  return told;
}
