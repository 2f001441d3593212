import { type Clock, systemClock } from '../../shared/clock.ts';
import type { PrivateFiles } from '../../shared/files/privateFiles.ts';
import type { Log } from '../../shared/log.ts';
import { orNull, record } from '../../shared/reading/read.ts';
import { is, time } from '../../shared/reading/values.ts';
import { privateFiles } from '../shared/files/privateFiles.ts';

export const SESSION_EXIT_FILE = 'session-exit.json';

export interface SessionExitOptions {
  /** The path of the marker, in the user-data folder. */
  path: string;
  log: Pick<Log, 'warn'>;
  files?: Pick<PrivateFiles, 'readJson' | 'writeJson'>;
  clock?: Clock;
}

const unfinished = orNull(record({ v: is(1), startedAt: time, endedAt: is(null) }));

/** Marks this run as begun, and tells of an earlier one that never ended. A disk that refuses holds nothing up. */
export function armSessionExit({ path, log, files = privateFiles, clock = systemClock }: SessionExitOptions) {
  const now = () => new Date(clock.now()).toISOString();
  const earlier = files.readJson(path);
  const broken = earlier.state === 'found' ? unfinished(earlier.value) : null;
  if (broken) log.warn(`The application did not end properly after its start at ${broken.startedAt}.`);

  const startedAt = now();
  const write = (endedAt: string | null, reason: string | null) => {
    try {
      files.writeJson(path, { v: 1, pid: process.pid, startedAt, endedAt, reason });
    } catch (error) {
      log.warn('The session marker could not be written.', error);
    }
  };
  write(null, null);
  let isComplete = false;
  return {
    /** The first reason stands. */
    complete(reason: string) {
      if (isComplete) return;
      isComplete = true;
      write(now(), reason);
    },
  };
}
