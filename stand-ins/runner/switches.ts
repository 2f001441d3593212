/** What a test makes go wrong: a file in the Runner's data folder, read at its start and with each request. */
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parsedJson } from '../../shared/json.ts';

export interface Switches {
  /** Method and the code that it is refused with; `method_not_found` makes the Runner an older one without it. */
  refuse?: Readonly<Record<string, string>>;
  /** These methods are never answered. */
  stall?: readonly string[];
  /**
   * These are done, and nobody hears of it: the connection is closed, or no answer ever comes. A `slow` one comes only once
   * something else is asked.
   */
  lose?: Readonly<Record<string, 'cut' | 'late' | 'slow'>>;
  /** Nothing is read or answered any more. The process and its socket stay. */
  hangs?: boolean;
  ignoresSigterm?: boolean;
  /** Instead of answering this method, so many bytes of a line are sent and the connection is closed. */
  breakOff?: { method: string; bytes: number };
  /** Ends at once, or when this method is asked. */
  exit?: { code: number; at?: string };
  /** Never listens. */
  noSocket?: boolean;
  instanceId?: string;
  version?: string | null;
  codeDigest?: string | null;
  protocolVersion?: number;
  /** Proves with another key. */
  wrongProof?: boolean;
  /** Feature names that are left out of the hello. */
  without?: readonly string[];
  /** An older Runner: events without a cursor, no challenge. */
  older?: boolean;
  /** Core wanted another version of its agent, until somebody lets it try again. */
  upgradeRequired?: boolean;
  /** Asks to leave the sandbox as older Runners did: for one command, which could only be refused since. */
  oneShots?: boolean;
  /** Writes the names of the requests to `asked.log`, with their parameters. */
  journal?: boolean;
}

const SWITCHES_FILE = 'stand-in.json';
export const ASKED_FILE = 'asked.log';

export function readSwitches(dataFolder: string): Switches {
  try {
    return (parsedJson(readFileSync(join(dataFolder, SWITCHES_FILE), 'utf8')) as Switches | undefined) ?? {};
  } catch {
    return {};
  }
}

/** Takes the place of what was set before. */
export function setSwitches(dataFolder: string, switches: Switches): void {
  const file = join(dataFolder, SWITCHES_FILE);
  writeFileSync(`${file}.new`, JSON.stringify(switches));
  renameSync(`${file}.new`, file);
}
