/** What a release says of the Runner that it carries. It lies among the program files, which the system verifies. */
import { isAbsolute } from 'node:path';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, or, own, record } from '../../../shared/reading/read.ts';
import { bool, count, digest, is, like, text } from '../../../shared/reading/values.ts';

export const LOCAL_RUNNER_RUNTIME_MANIFEST = 'local-runner-runtime.json';

export interface RuntimeNode {
  version: string;
  sha256: string;
  size: number;
}

export interface LocalRunnerRuntimeManifest {
  v: 1;
  runner: { version: string | null; treeDigest: string; entry: string; hostKeyStdin: boolean };
  /** By processor. */
  node: Readonly<Record<string, RuntimeNode>>;
}

const readRunner = record({
  version: or(like(/^[A-Za-z0-9.+-]{1,64}$/), null),
  treeDigest: digest,
  entry: text(),
  hostKeyStdin: bool,
});
const readNode = record({ version: text(), sha256: digest, size: count });
const readHead = record({ v: is(1), runner: readRunner });

export function parseLocalRunnerRuntimeManifest(manifestText: string): LocalRunnerRuntimeManifest | null {
  const manifest = parsedJson(manifestText);
  const head = readHead(manifest);
  const processors = isRecord(manifest) ? own(manifest, 'node') : null;
  if (!head || !isRecord(processors)) return null;
  const { entry } = head.runner;
  if (entry === '' || isAbsolute(entry) || entry.split(/[/\\]/).includes('..')) return null;
  const node: Record<string, RuntimeNode> = {};
  for (const [arch, facts] of Object.entries(processors)) {
    const read = /^[a-z0-9_]{1,16}$/.test(arch) ? readNode(facts) : undefined;
    if (!read) return null;
    node[arch] = read;
  }
  return { ...head, node };
}
