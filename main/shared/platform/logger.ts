import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../../shared/deadline.ts';
import type { Log } from '../../../shared/log.ts';
import { createLogFiles, type LogFileCalls, type LogLine } from './logFiles.ts';
import { type LogTail, type LogTailOptions, readLogTail } from './logTail.ts';
import { accountHome } from './processEnvironment.ts';
import { isSecretName, redactLogText } from './redaction.ts';

export const LOG_DRAIN_MAX_MS = 1500;
/** Lines that wait for a slow or full disk; more are counted and dropped. */
const MAX_WAITING = 5000;
const RETRY_MS = 30_000;
const MAX_TEXT = 4000;
const MAX_LINE = 32_000;
const MAX_DEPTH = 5;
const MAX_MEMBERS = 50;

type Level = 'debug' | 'info' | 'warn' | 'error';
type Write = (module: string, message: string, fieldsOrError?: unknown) => void;

/** One redacted JSON object a line. Nothing here throws, and a disk that refuses only makes the log silent. */
export interface Logger extends Record<Level, Write> {
  /** The same log, bound to a module. */
  of(module: string): Log;
  /** Lines written before are kept until then. */
  open(folder: string): void;
  /** Resolves when every line so far reached its file, at the latest after `maxMs`. */
  drain(maxMs?: number): Promise<void>;
  /** The newest lines, those included that are on their way. Wrong options fail with `log_tail_invalid_input`. */
  tail(options: LogTailOptions): Promise<LogTail>;
}

export interface LoggerOptions {
  clock?: Clock;
  homeDir?: string;
  files?: LogFileCalls;
}

export function createLogger({ clock = systemClock, homeDir = accountHome(), files }: LoggerOptions = {}): Logger {
  let target: ReturnType<typeof createLogFiles> | null = null;
  let openFolder: string | null = null;
  let waiting: LogLine[] = [];
  let dropped = 0;
  let writing: Promise<void> | null = null;
  let silent: Deadline | null = null;

  const write =
    (level: Level): Write =>
    (module, message, fieldsOrError) => {
      if (waiting.length >= MAX_WAITING) {
        dropped++;
        return;
      }
      const at = new Date(clock.now()).toISOString();
      waiting.push({ day: at.slice(0, 10), text: lineOf(at, level, module, message, fieldsOrError, homeDir) });
      start();
    };

  function start() {
    if (target && !writing && timeLeft(clock, silent) === 0) {
      writing = writeWaiting(target).finally(() => {
        writing = null;
      });
    }
  }

  async function writeWaiting(to: NonNullable<typeof target>) {
    // What is written in the same turn goes into the file together.
    await Promise.resolve();
    while (waiting.length > 0) {
      const lines = waiting;
      waiting = [];
      if (dropped > 0) {
        const at = new Date(clock.now()).toISOString();
        const lost = lineOf(at, 'warn', 'log', `${dropped} log lines could not be written.`, undefined, '');
        lines.push({ day: at.slice(0, 10), text: lost });
      }
      const reported = dropped;
      try {
        await to.append(lines);
        dropped -= reported;
      } catch {
        dropped += lines.length - (reported > 0 ? 1 : 0);
        silent = deadlineIn(clock, RETRY_MS);
        return;
      }
    }
  }

  const logger: Logger = {
    debug: write('debug'),
    info: write('info'),
    warn: write('warn'),
    error: write('error'),
    of: module => ({
      debug: (message, detail) => logger.debug(module, message, detail),
      info: (message, detail) => logger.info(module, message, detail),
      warn: (message, detail) => logger.warn(module, message, detail),
      error: (message, detail) => logger.error(module, message, detail),
    }),
    open(folder) {
      openFolder ??= folder;
      target ??= createLogFiles(folder, files);
      start();
    },
    async drain(maxMs = LOG_DRAIN_MAX_MS) {
      start();
      if (writing) await Promise.race([writing, pause(clock, maxMs)]);
    },
    async tail(options) {
      await logger.drain();
      return readLogTail(openFolder, options, clock.now());
    },
  };
  return logger;
}

/** The log of this process. */
export const logger: Logger = createLogger();

function lineOf(at: string, level: Level, module: string, message: string, extra: unknown, homeDir: string): string {
  const clean = (text: string) => clip(redactLogText(text.slice(0, 4 * MAX_TEXT), { homeDir }));
  const head = { at, level, module: String(module), msg: clean(String(message)) };
  if (extra === undefined) return JSON.stringify(head);
  try {
    const line = JSON.stringify({ ...head, fields: fieldsOf(extra, clean) });
    if (line.length <= MAX_LINE) return line;
  } catch {
    // A getter of the caller's record may throw.
  }
  return JSON.stringify({ ...head, fields: { omitted: true } });
}

const clip = (text: string) => (text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT)}…` : text);

function fieldsOf(extra: unknown, clean: (text: string) => string): unknown {
  const isRecord = typeof extra === 'object' && extra !== null && !Array.isArray(extra) && !(extra instanceof Error);
  const record = isRecord ? extra : extra instanceof Error ? { error: extra } : { detail: extra };
  return plain(record, clean, 0, false);
}

/** A copy that JSON can hold: bounded, without cycles, and without the text of a field that is named like a secret. */
function plain(value: unknown, clean: (text: string) => string, depth: number, isSecret: boolean): unknown {
  if (typeof value === 'string') return isSecret && value !== '' ? '[redacted]' : clean(value);
  if (typeof value === 'bigint') return String(value);
  if (typeof value !== 'object' || value === null) return value;
  if (ArrayBuffer.isView(value)) return `${value.byteLength} bytes`;
  if (depth >= MAX_DEPTH) return '…';
  const next = (member: unknown, name = '') => plain(member, clean, depth + 1, isSecret || isSecretName(name));
  if (Array.isArray(value)) return value.slice(0, MAX_MEMBERS).map(member => next(member));
  if (value instanceof Date) return value.toJSON();
  const members = value instanceof Error ? errorFacts(value) : value;
  return Object.fromEntries(
    Object.entries(members)
      .slice(0, MAX_MEMBERS)
      .map(([name, member]) => [name, next(member, name)]),
  );
}

function errorFacts(error: Error & { code?: unknown }) {
  const { name, message, code, stack, cause } = error;
  return { name, message, code, stack, cause };
}
