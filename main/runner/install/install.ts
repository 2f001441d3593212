/**
 * Where the Local Runner comes from, and what runs it: the verified one of a release, or a folder of its sources.
 * `CORE_CHECKOUTS` and `hostKeyStdin` are assumed.
 */
import { readFileSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, delimiter, dirname, isAbsolute, join, resolve, sep } from 'node:path';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { like } from '../../../shared/reading/values.ts';
import { LOCAL_RUNNER_DIR_NAME } from './privatePaths.ts';
import { LOCAL_RUNNER_RUNTIME_MANIFEST } from './runtimeManifest.ts';
import {
  localRunnerRuntimePaths,
  type RuntimeVerificationReason,
  verifyLocalRunnerRuntime,
} from './runtimeVerification.ts';

export interface LocalRunnerInstall {
  mode: 'packaged' | 'dev';
  runnerDir: string;
  /** The start script. */
  entry: string;
  version: string | null;
  command: string;
  baseArgs: readonly string[];
  /** What the way of starting adds to the environment. */
  modeEnv: Readonly<Record<string, string>>;
  /** Whether it reads its host key from standard input. */
  hostProof: boolean;
}

export type InstallResolution =
  | { ok: true; install: LocalRunnerInstall }
  | {
      ok: false;
      code: 'unsupported_platform' | 'runner_not_installed' | 'runner_integrity_failed';
      searched: string[];
      reason?: RuntimeVerificationReason;
    };

export interface InstallDeps {
  platform: NodeJS.Platform;
  isPackaged: boolean;
  resourcesPath: string;
  appPath: string;
  env: NodeJS.ProcessEnv;
  /** The application's own executable. */
  execPath: string;
  arch?: string;
  home?: string;
  readManifest?(): string;
}

/** Lets the application's own executable run a script, where it is the platform's. @public */
export const RUN_AS_NODE = 'ELECTRON_RUN_AS_NODE';
/** Tried after what the package names itself. */
const CONVENTIONAL_ENTRIES = ['bin/vesk-local-runner.mjs', 'bin/vesk-local-runner.js', 'dist/main.js', 'src/main.ts'];
/** Checkouts of Core's sources that may lie beside this one, by how far above the application. */
const CORE_CHECKOUTS = [
  ['../..', 'vesk-core'],
  ['../..', 'vesk'],
  ['../../..', 'Vesk'],
] as const;

const readVersion = like(/^[A-Za-z0-9.+-]{1,64}$/);

export async function resolveLocalRunnerInstall(deps: InstallDeps): Promise<InstallResolution> {
  if (deps.platform === 'win32') return { ok: false, code: 'unsupported_platform', searched: [] };
  if (deps.isPackaged) return packagedInstall(deps);

  const named = existingFile(deps.env['VESKBRELL_LOCAL_RUNNER_ENTRY']);
  if (named) {
    const entry = realpathSync(named);
    const folder = dirname(entry);
    const runnerDir = ['bin', 'src'].includes(basename(folder)) ? dirname(folder) : folder;
    return { ok: true, install: devInstall(deps, runnerDir, { entry, ...packageFacts(runnerDir) }) };
  }
  const searched = devRunnerDirCandidates(deps);
  for (const runnerDir of searched) {
    const found = findRunnerEntry(runnerDir);
    if (found) return { ok: true, install: devInstall(deps, runnerDir, found) };
  }
  return { ok: false, code: 'runner_not_installed', searched };
}

async function packagedInstall(deps: InstallDeps): Promise<InstallResolution> {
  const { resourcesPath, appPath, arch = process.arch } = deps;
  const { root, runnerDir: searched } = localRunnerRuntimePaths(resourcesPath);
  const readManifest =
    deps.readManifest ?? (() => readFileSync(join(appPath, 'dist', 'main', LOCAL_RUNNER_RUNTIME_MANIFEST), 'utf8'));
  let manifestText: string;
  try {
    manifestText = readManifest();
  } catch {
    // A build without it carries no Runner, whatever files lie about.
    return { ok: false, code: 'runner_not_installed', searched: [searched] };
  }
  const verified = await verifyLocalRunnerRuntime({ resourcesPath, manifestText, arch });
  if (!verified.ok) {
    return { ok: false, code: 'runner_integrity_failed', searched: [root], reason: verified.reason };
  }
  const { runnerDir, entry, version, node, hostKeyStdin } = verified;
  const install: LocalRunnerInstall = {
    mode: 'packaged',
    runnerDir,
    entry,
    version,
    command: node,
    baseArgs: [entry],
    modeEnv: {},
    hostProof: hostKeyStdin,
  };
  return { ok: true, install };
}

function devInstall(deps: InstallDeps, runnerDir: string, found: RunnerEntry): LocalRunnerInstall {
  const node = findDevNode(deps);
  return {
    mode: 'dev',
    runnerDir,
    ...found,
    command: node ?? deps.execPath,
    baseArgs: [found.entry],
    modeEnv: node ? {} : { [RUN_AS_NODE]: '1' },
  };
}

/** The folders of a development build that may hold a Runner, the named one first. */
export function devRunnerDirCandidates({ env, appPath }: Pick<InstallDeps, 'env' | 'appPath'>): string[] {
  const named = absolute(env['VESKBRELL_LOCAL_RUNNER_DIR']);
  const beside = CORE_CHECKOUTS.map(([up, checkout]) => join(appPath, up, checkout, 'services', LOCAL_RUNNER_DIR_NAME));
  return [...(named ? [named] : []), ...beside];
}

export interface RunnerEntry {
  entry: string;
  version: string | null;
  hostProof: boolean;
}

export function findRunnerEntry(runnerDir: string): RunnerEntry | null {
  let root: string;
  try {
    if (!statSync(runnerDir).isDirectory()) return null;
    root = realpathSync(runnerDir);
  } catch {
    return null;
  }
  for (const declared of [...declaredEntries(readPackage(runnerDir)), ...CONVENTIONAL_ENTRIES]) {
    const file = existingFile(resolve(runnerDir, declared));
    const entry = file && realpathSync(file);
    // A link must not lead to a program elsewhere.
    if (entry?.startsWith(root + sep)) return { entry, ...packageFacts(runnerDir) };
  }
  return null;
}

function declaredEntries(manifest: JsonRecord): string[] {
  const [bin, main] = [own(manifest, 'bin'), own(manifest, 'main')];
  const programs = isRecord(bin) ? [own(bin, 'vesk-local-runner'), ...Object.values(bin)] : [bin];
  return [...programs, main].filter(entry => typeof entry === 'string');
}

function packageFacts(runnerDir: string) {
  const manifest = readPackage(runnerDir);
  return {
    version: readVersion(own(manifest, 'version')) ?? null,
    hostProof: own(manifest, 'hostKeyStdin') === true,
  };
}

function readPackage(runnerDir: string): JsonRecord {
  try {
    const manifest = parsedJson(readFileSync(join(runnerDir, 'package.json'), 'utf8'));
    return isRecord(manifest) ? manifest : {};
  } catch {
    return {};
  }
}

/** What runs the Runner in a development build: package managers may have put a link there. */
export function findDevNode({ env, home = homedir() }: Pick<InstallDeps, 'env' | 'home'>): string | null {
  const named = existingFile(env['VESKBRELL_LOCAL_RUNNER_NODE']);
  if (named) return named;
  const folders = (env['PATH'] ?? '').split(delimiter).filter(isAbsolute);
  const known = [join(home, '.local', 'bin'), '/opt/homebrew/bin', '/usr/local/bin'];
  for (const folder of [...folders, ...known]) {
    const node = existingFile(join(folder, 'node'));
    if (node) return node;
  }
  return null;
}

function absolute(path: string | undefined): string | null {
  const given = path?.trim() ?? '';
  return isAbsolute(given) ? given : null;
}

function existingFile(path: string | undefined): string | null {
  const file = absolute(path);
  try {
    return file && statSync(file).isFile() ? file : null;
  } catch {
    return null;
  }
}
