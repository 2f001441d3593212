import fs from 'node:fs/promises';
import { join } from 'node:path';

export const LOG_FILE_MAX_BYTES = 5 * 1024 * 1024;
const LOG_KEPT_DAYS = 7;
const DAY_MS = 86_400_000;
const LOG_FILE = /^vesk-brell-(\d{4}-\d{2}-\d{2})(?:\.([1-9]\d{0,5}))?\.log$/;

export interface LogFileName {
  day: string;
  number: number;
}

export function readLogFileName(name: string): LogFileName | null {
  const [, day, number] = LOG_FILE.exec(name) ?? [];
  return day ? { day, number: Number(number ?? 0) } : null;
}

const logFileName = ({ day, number }: LogFileName) => `vesk-brell-${day}${number ? `.${number}` : ''}.log`;

export type LogFileCalls = Pick<typeof fs, 'appendFile' | 'chmod' | 'mkdir' | 'readdir' | 'rm' | 'stat'>;

export interface LogLine {
  /** The day of the line, as `2026-01-31`. */
  day: string;
  text: string;
}

/** Appends lines to the file of their day and goes on to the next one when it is full. A failure rejects. */
export function createLogFiles(folder: string, files: LogFileCalls = fs) {
  let file: (LogFileName & { bytes: number }) | null = null;
  // An earlier process, or a write that broke off, may have left half a line.
  let isLastLineOpen = true;

  async function openDay(day: string) {
    await files.mkdir(folder, { recursive: true, mode: 0o700 });
    await closeToOthers(folder, 0o700);
    const names = await files.readdir(folder);
    await removeOld(names, day);
    const numbers = names.map(readLogFileName).flatMap(name => (name?.day === day ? [name.number] : []));
    if (numbers.length === 0) return { day, number: 0, bytes: 0 };
    const number = Math.max(...numbers);
    const path = join(folder, logFileName({ day, number }));
    await closeToOthers(path, 0o600);
    return { day, number, bytes: (await files.stat(path)).size };
  }

  /** Some file systems know no modes; the log is kept there too. */
  const closeToOthers = (path: string, mode: number) => files.chmod(path, mode).catch(() => {});

  async function removeOld(names: string[], today: string) {
    const oldest = Date.parse(today) - LOG_KEPT_DAYS * DAY_MS;
    for (const name of names) {
      const found = readLogFileName(name);
      if (found && Date.parse(found.day) < oldest) await files.rm(join(folder, name), { force: true }).catch(() => {});
    }
  }

  return {
    async append(lines: readonly LogLine[]) {
      let text = '';
      let bytes = 0;
      const flush = async () => {
        if (!file || bytes === 0) return;
        await files.appendFile(join(folder, logFileName(file)), text, { mode: 0o600 });
        file.bytes += bytes;
        text = '';
        bytes = 0;
      };
      try {
        for (const line of lines) {
          if (file?.day !== line.day) {
            await flush();
            file = await openDay(line.day);
            if (isLastLineOpen && file.bytes > 0) text = '\n';
            bytes = text.length;
          }
          const added = Buffer.byteLength(line.text) + 1;
          const held = file.bytes + bytes;
          if (held > 0 && held + added > LOG_FILE_MAX_BYTES) {
            await flush();
            file = { day: line.day, number: file.number + 1, bytes: 0 };
          }
          text += `${line.text}\n`;
          bytes += added;
        }
        await flush();
        isLastLineOpen = false;
      } catch (error) {
        file = null;
        isLastLineOpen = true;
        throw error;
      }
    },
  };
}
