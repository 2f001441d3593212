import type { Clock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { ifReads, orNull, type Reader, record, to, where } from '../../../shared/reading/read.ts';
import { code, cut, int, like, oneOf, text } from '../../../shared/reading/values.ts';
import { createFloodGuard } from '../platform/floodGuard.ts';

/** @public */
export { RENDERER_ERROR_CHANNEL } from '../../../window-contract/events.ts';

export const RENDERER_ERROR_LIMITS = {
  messageChars: 300,
  stackChars: 2000,
  stackLines: 24,
  scopeChars: 64,
  perMinute: 30,
} as const;
const SOURCE_CHARS = 160;
/** Far more than is kept: reports come from the page and may be of any size. */
const READ_CHARS = 20_000;

/** A path from its first slash to its last, blanks included, since people's folders have them. */
const FOLDERS = /(?<![\w.])(?:[a-z][a-z0-9+.-]{1,20}:)?(?:[a-z]:)?[\\/](?:[^\r\n"'()<>]|'\w)*[\\/]/gi;

const shortened = (maxChars: number, maxLines: number): Reader<string> =>
  to(text(), value => {
    const lines = value.slice(0, READ_CHARS).trim().split('\n', maxLines);
    return cut(lines.join('\n').replace(FOLDERS, ''), maxChars) || undefined;
  });

const { messageChars, stackChars, stackLines, scopeChars, perMinute } = RENDERER_ERROR_LIMITS;
const facts = {
  scope: ifReads(like(/^[\w:-]+$/, scopeChars)),
  message: ifReads(shortened(messageChars, stackLines)),
  stack: ifReads(shortened(stackChars, stackLines)),
  componentStack: ifReads(shortened(stackChars, stackLines)),
  source: ifReads(shortened(SOURCE_CHARS, 1)),
  runId: ifReads(code(128)),
  repeat: ifReads(int(1)),
};
const report = where(
  record({ kind: oneOf(['boundary', 'onerror', 'unhandledrejection']), ...facts }),
  it => it.message !== undefined || it.stack !== undefined,
);
const consoleError = record({ message: shortened(messageChars, stackLines), source: facts.source });

/** What is kept of the page's report, or null when it says nothing. */
export const readRendererError = orNull(report);

/** Writes the window's errors into the log: bounded, without folders, and only so many a minute. */
export function createRendererErrorLog(log: Log, clock?: Clock) {
  const mayWrite = createFloodGuard({
    perMinute,
    note: suppressed => log.warn(`Suppressed ${suppressed} more renderer errors in the last minute.`),
    ...(clock && { clock }),
  });
  const write = ({ kind, message, ...rest }: { kind: string; message?: string }) => {
    if (mayWrite()) log.error(`Renderer error (${kind}): ${message ?? 'no message'}`, rest);
  };
  return {
    /** A report of the page, as it came. */
    report(sent: unknown) {
      const read = readRendererError(sent);
      if (read) write(read);
    },
    /** An error that the page wrote to its console. */
    console(message: string, source: string) {
      const read = consoleError({ message, source });
      if (read) write({ kind: 'console', ...read });
    },
  };
}
