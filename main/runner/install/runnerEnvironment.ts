import { isAbsolute } from 'node:path';
import { CODE_DIGEST_OPTION, HOST_KEY_STDIN_OPTION } from '../../../core-contracts/runner/protocol.ts';
import { buildChildEnv, type ChildEnvContext, defaultChildEnvContext } from '../../shared/platform/childEnvironment.ts';
import type { LocalRunnerInstall } from './install.ts';
import type { LocalRunnerPaths } from './privatePaths.ts';

/** Built from nothing. Throws when that can't be done, and then nothing is started. */
export function buildLocalRunnerEnv(
  install: LocalRunnerInstall,
  parentEnv: NodeJS.ProcessEnv,
  extra: Readonly<Record<string, string>> = {},
  context: Partial<ChildEnvContext> = {},
): Record<string, string> {
  const usual = defaultChildEnvContext();
  const { HOME: home = '', TMPDIR: temp = '' } = parentEnv;
  return buildChildEnv(
    'local-runner',
    { extra: { ...install.modeEnv, ...extra } },
    {
      ...usual,
      env: parentEnv,
      home: isAbsolute(home) ? home : usual.home,
      temp: isAbsolute(temp) ? temp.replace(/\/+$/, '') || '/tmp' : usual.temp,
      ...context,
    },
  );
}

/** The socket stands among them always: by it the host recognises its own Runner among all processes. */
export const buildLocalRunnerArgs = (
  { baseArgs, hostProof }: LocalRunnerInstall,
  { dataDir, socketPath }: LocalRunnerPaths,
  coreUrl: string,
): string[] => [
  ...baseArgs,
  '--data-dir',
  dataDir,
  '--socket',
  socketPath,
  '--core-url',
  coreUrl,
  ...(hostProof ? [HOST_KEY_STDIN_OPTION] : []),
];

export const codeDigestArgs = ({ baseArgs }: LocalRunnerInstall): string[] => [...baseArgs, CODE_DIGEST_OPTION];
