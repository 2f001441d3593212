/** The Runner's own settings. It reads the file when it starts, and has no other way to be told. */
import { randomBytes } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { hostError } from '../connection/hostError.ts';

export interface RunnerConfigFile {
  /** Null when there is none. Throws `runner_config_invalid` for one that the Runner would not take. */
  read(dataDir: string): JsonRecord | null;
  write(dataDir: string, config: JsonRecord): void;
}

export const configInvalid = () =>
  hostError('runner_config_invalid', { message: 'The settings file of the Local Runner cannot be used.' });

export const defaultRunnerConfigFile = (uid = process.getuid?.() ?? -1): RunnerConfigFile => ({
  read(dataDir) {
    const path = join(dataDir, 'config.json');
    const stats = lstatSync(path, { throwIfNoEntry: false });
    if (!stats) return null;
    if (!stats.isFile() || (uid >= 0 && stats.uid !== uid)) throw configInvalid();
    let text: string;
    try {
      text = readFileSync(path, 'utf8');
    } catch {
      throw configInvalid();
    }
    const config = parsedJson(text);
    if (!isRecord(config)) throw configInvalid();
    return config;
  },
  write(dataDir, config) {
    mkdirSync(dataDir, { recursive: true, mode: 0o700 });
    const path = join(dataDir, 'config.json');
    const draft = `${path}.${process.pid}.${randomBytes(4).toString('hex')}.tmp`;
    try {
      writeFileSync(draft, `${JSON.stringify(config, null, 2)}\n`, { mode: 0o600, flag: 'wx', flush: true });
      chmodSync(draft, 0o600);
      renameSync(draft, path);
    } catch (error) {
      rmSync(draft, { force: true });
      throw error;
    }
  },
});
