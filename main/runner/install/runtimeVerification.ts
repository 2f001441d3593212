/**
 * Whether a release's Runner is the one that was built with it. Files are read piece by piece, since a runtime has
 * 100 MB and the window must not stand still while they are counted.
 */
import { createHash } from 'node:crypto';
import { createReadStream, type Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { parseLocalRunnerRuntimeManifest } from './runtimeManifest.ts';

/** Opens what the tree digest is made over, here and in the build that writes the manifest. */
const TREE_LABEL = 'vesk-local-runner-tree:v1\n';
const PIECE_BYTES = 1024 * 1024;

export type RuntimeVerificationReason =
  | 'manifest_missing'
  | 'manifest_invalid'
  | 'node_arch_missing'
  | 'node_not_regular_file'
  | 'node_size_mismatch'
  | 'node_digest_mismatch'
  | 'node_missing'
  | 'runner_missing'
  | 'runner_tree_invalid'
  | 'runner_digest_mismatch'
  | 'runner_entry_missing';

export type RuntimeVerification =
  | { ok: true; runnerDir: string; entry: string; node: string; version: string | null; hostKeyStdin: boolean }
  | { ok: false; reason: RuntimeVerificationReason };

export function localRunnerRuntimePaths(resourcesPath: string) {
  const root = join(resourcesPath, 'local-runner');
  return { root, runnerDir: join(root, 'runner'), node: join(root, 'node', 'bin', 'node') };
}

export async function sha256File(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const piece of createReadStream(path, { highWaterMark: PIECE_BYTES })) hash.update(piece);
  return hash.digest('hex');
}

/** Of names, sizes and contents; empty folders don't count. A link or a special file in there is refused. */
export async function localRunnerTreeDigest(root: string): Promise<string> {
  const hash = createHash('sha256').update(TREE_LABEL);
  async function walk(folder: string, above: string) {
    const names = (await readdir(folder)).sort((a, b) => Buffer.compare(Buffer.from(a), Buffer.from(b)));
    for (const name of names) {
      const [path, relative] = [join(folder, name), above + name];
      const stats = await lstat(path);
      if (stats.isDirectory()) await walk(path, `${relative}/`);
      else if (stats.isFile()) hash.update(`${relative}\0${stats.size}\0${await sha256File(path)}\n`);
      else throw treeRefusal(stats, relative);
    }
  }
  await walk(root, '');
  return hash.digest('hex');
}

const treeRefusal = (stats: Stats, relative: string) =>
  Object.assign(
    new Error(`${stats.isSymbolicLink() ? 'symlink' : 'unexpected entry'} in the Runner tree: ${relative}`),
    {
      code: 'runner_integrity_failed',
    },
  );

export interface VerificationInput {
  resourcesPath: string;
  /** Null when none could be read. */
  manifestText: string | null;
  arch: string;
}

/** Never throws. */
export async function verifyLocalRunnerRuntime(input: VerificationInput): Promise<RuntimeVerification> {
  const refused = (reason: RuntimeVerificationReason): RuntimeVerification => ({ ok: false, reason });
  if (input.manifestText === null) return refused('manifest_missing');
  const manifest = parseLocalRunnerRuntimeManifest(input.manifestText);
  if (!manifest) return refused('manifest_invalid');
  const expected = Object.hasOwn(manifest.node, input.arch) ? manifest.node[input.arch] : undefined;
  if (!expected) return refused('node_arch_missing');

  const { runnerDir, node } = localRunnerRuntimePaths(input.resourcesPath);
  try {
    const stats = await lstat(node);
    if (!stats.isFile()) return refused('node_not_regular_file');
    if (stats.size !== expected.size) return refused('node_size_mismatch');
    if ((await sha256File(node)) !== expected.sha256) return refused('node_digest_mismatch');
  } catch {
    return refused('node_missing');
  }

  const { treeDigest, entry: script, version, hostKeyStdin } = manifest.runner;
  try {
    if (!(await lstat(runnerDir)).isDirectory()) return refused('runner_missing');
    if ((await localRunnerTreeDigest(runnerDir)) !== treeDigest) return refused('runner_digest_mismatch');
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return refused(code === 'runner_integrity_failed' ? 'runner_tree_invalid' : 'runner_missing');
  }
  const entry = join(runnerDir, script);
  const isThere = await lstat(entry).then(
    stats => stats.isFile(),
    () => false,
  );
  return isThere ? { ok: true, runnerDir, entry, node, version, hostKeyStdin } : refused('runner_entry_missing');
}
