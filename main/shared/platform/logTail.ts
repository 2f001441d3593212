import fs from 'node:fs/promises';
import { join } from 'node:path';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { byteLength, cut } from '../../../shared/reading/values.ts';
import { readLogFileName } from './logFiles.ts';

/** Written where somebody's session has ended. What stands before it is of nobody who comes later. */
export const SESSION_ENDED = 'The session has ended.';

const LEVELS = ['debug', 'info', 'warn', 'error'] as const;

export interface LogTailOptions {
  /** How far back from now. */
  sinceMs: number;
  /** The least level. */
  level: (typeof LEVELS)[number];
  limit: number;
  /** What a line has to contain, whatever the case. */
  grep?: string;
}

export interface LogTailEntry {
  at: string;
  level: string;
  module: string;
  msg: string;
}

export interface LogTail {
  /** The newest matching lines, oldest first. */
  entries: LogTailEntry[];
  /** Whether there is more than was read or given. */
  truncated: boolean;
  /** Of the entries as JSON. */
  bytes: number;
}

export const LOG_TAIL_LIMITS = { entries: 1000, grepChars: 200, messageChars: 500, bytes: 128 * 1024 } as const;
const MAX_FILES = 8;
const SCAN_BYTES = 8 * 1024 * 1024;

function checked({ sinceMs, level, limit, grep }: LogTailOptions) {
  const isValid =
    Number.isFinite(sinceMs) &&
    sinceMs > 0 &&
    LEVELS.includes(level) &&
    Number.isSafeInteger(limit) &&
    limit >= 1 &&
    limit <= LOG_TAIL_LIMITS.entries &&
    (grep === undefined || (typeof grep === 'string' && grep !== '' && grep.length <= LOG_TAIL_LIMITS.grepChars));
  if (!isValid) throw Object.assign(new Error('log_tail_invalid_input'), { code: 'log_tail_invalid_input' });
  return { levels: new Set<unknown>(LEVELS.slice(LEVELS.indexOf(level))), wanted: grep?.toLowerCase() };
}

/** Reads the log back from its end, until the time, the number of entries, the amount of work or another session is reached. */
export async function readLogTail(folder: string | null, options: LogTailOptions, nowMs: number): Promise<LogTail> {
  const { levels, wanted } = checked(options);
  const oldest = new Date(Math.max(0, nowMs - options.sinceMs)).toISOString();
  const found: LogTailEntry[] = [];
  let bytes = 2;
  const answer = (truncated: boolean): LogTail => ({ entries: found.reverse(), truncated, bytes });

  let budget = SCAN_BYTES;
  const names = folder === null ? [] : await newestFirst(folder);
  for (const [at, name] of names.entries()) {
    if (at >= MAX_FILES || budget <= 0) return answer(true);
    const { lines, isWhole, read } = await lastLines(join(folder!, name), budget);
    budget -= read;
    for (const line of lines) {
      const entry = parsedJson(line);
      if (!isRecord(entry) || typeof entry['at'] !== 'string') continue;
      if (entry['at'] < oldest || entry['msg'] === SESSION_ENDED) return answer(false);
      if (!levels.has(entry['level']) || (wanted !== undefined && !textOf(entry).includes(wanted))) continue;
      const kept: LogTailEntry = {
        at: entry['at'],
        level: String(entry['level']),
        module: String(entry['module']),
        msg: cut(String(entry['msg']), LOG_TAIL_LIMITS.messageChars),
      };
      const more = byteLength(JSON.stringify(kept)) + (found.length > 0 ? 1 : 0);
      if (found.length === options.limit || bytes + more > LOG_TAIL_LIMITS.bytes) return answer(true);
      found.push(kept);
      bytes += more;
    }
    if (!isWhole) return answer(true);
  }
  return answer(false);
}

const textOf = ({ module, msg, fields }: Record<string, unknown>) =>
  `${module} ${msg} ${fields === undefined ? '' : JSON.stringify(fields)}`.toLowerCase();

async function newestFirst(folder: string): Promise<string[]> {
  const names = await fs.readdir(folder).catch(() => []);
  return names
    .flatMap(name => {
      const read = readLogFileName(name);
      return read ? [{ name, ...read }] : [];
    })
    .sort((a, b) => (a.day === b.day ? b.number - a.number : a.day < b.day ? 1 : -1))
    .map(({ name }) => name);
}

/** The lines at the end of a file, last first. A line that begins before what may be read is left out. */
async function lastLines(path: string, max: number): Promise<{ lines: string[]; isWhole: boolean; read: number }> {
  const file = await fs.open(path).catch(() => null);
  // It was removed just now.
  if (!file) return { lines: [], isWhole: true, read: 0 };
  try {
    const { size } = await file.stat();
    const start = Math.max(0, size - max);
    const { bytesRead, buffer } = await file.read(Buffer.alloc(size - start), 0, size - start, start);
    const lines = buffer.toString('utf8', 0, bytesRead).split('\n');
    if (start > 0) lines.shift();
    return { lines: lines.reverse(), isWhole: start === 0, read: bytesRead };
  } finally {
    await file.close();
  }
}
