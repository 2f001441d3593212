import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { normalizeCodeDigest, parseCodeDigestOutput, runRunnerCodeDigest } from './codeDigest.ts';
import { type InstallDeps, RUN_AS_NODE, resolveLocalRunnerInstall } from './install.ts';
import { prepareLocalRunnerPaths } from './privatePaths.ts';
import { buildLocalRunnerArgs, buildLocalRunnerEnv } from './runnerEnvironment.ts';
import { isSwitchedOn, runnerSwitchVariables } from './runnerSwitches.ts';
import { compareRunnerVersions } from './runnerVersion.ts';
import { localRunnerRuntimePaths, localRunnerTreeDigest, sha256File } from './runtimeVerification.ts';

function emptyFolder(t: TestContext) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'install-')));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
const put = (path: string, text = 'x', mode = 0o644) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode });
  return path;
};

/** A release in a folder, whose manifest fits what lies there. */
async function release(t: TestContext) {
  const folder = emptyFolder(t);
  const resourcesPath = join(folder, 'resources');
  const { runnerDir, node } = localRunnerRuntimePaths(resourcesPath);
  put(node, 'program', 0o755);
  for (const file of ['bin/start.mjs', 'a/x', 'a-b', 'é', 'z']) put(join(runnerDir, file), file);
  const manifest = {
    v: 1,
    runner: {
      version: '0.1.0',
      treeDigest: await localRunnerTreeDigest(runnerDir),
      entry: 'bin/start.mjs',
      hostKeyStdin: true,
    },
    node: { arm64: { version: '24', sha256: await sha256File(node), size: 7 } },
  };
  const deps: InstallDeps = {
    platform: 'darwin',
    isPackaged: true,
    resourcesPath,
    appPath: folder,
    execPath: '/app',
    arch: 'arm64',
    env: { VESKBRELL_LOCAL_RUNNER_ENTRY: put(join(folder, 'other.mjs')) },
    readManifest: () => JSON.stringify(manifest),
  };
  const reason = async (change: Partial<InstallDeps> = {}) => {
    const found = await resolveLocalRunnerInstall({ ...deps, ...change });
    return found.ok ? 'ok' : (found.reason ?? found.code);
  };
  return { folder, runnerDir, node, manifest, deps, reason };
}

test('a release starts its Runner only as it was built', async t => {
  const { runnerDir, node, manifest, deps, reason } = await release(t);
  const found = await resolveLocalRunnerInstall(deps);
  assert.ok(found.ok);
  assert.deepEqual(found.install, {
    mode: 'packaged',
    runnerDir,
    entry: join(runnerDir, 'bin/start.mjs'),
    version: '0.1.0',
    command: node,
    baseArgs: [join(runnerDir, 'bin/start.mjs')],
    modeEnv: {},
    hostProof: true,
  });
  const changed = (runner: object) => ({
    readManifest: () => JSON.stringify({ ...manifest, runner: { ...manifest.runner, ...runner } }),
  });
  assert.equal(await reason(changed({ version: 'with blank' })), 'ok');
  const refused: [Partial<InstallDeps>, string][] = [
    [{ platform: 'win32' }, 'unsupported_platform'],
    [{ readManifest: () => assert.fail() }, 'runner_not_installed'],
    [{ readManifest: () => '{"v":2}' }, 'manifest_invalid'],
    [changed({ entry: '../start.mjs' }), 'manifest_invalid'],
    [changed({ hostKeyStdin: 'true' }), 'manifest_invalid'],
    [changed({ entry: 'bin/none.mjs' }), 'runner_entry_missing'],
    [{ arch: 'x64' }, 'node_arch_missing'],
  ];
  for (const [change, expected] of refused) assert.equal(await reason(change), expected);

  mkdirSync(join(runnerDir, 'empty'));
  assert.equal(await reason(), 'ok');
  renameSync(join(runnerDir, 'z'), join(runnerDir, 'y'));
  assert.equal(await reason(), 'runner_digest_mismatch');
  symlinkSync(join(runnerDir, 'a-b'), join(runnerDir, 'z'));
  assert.equal(await reason(), 'runner_tree_invalid');
  writeFileSync(node, 'PROGRAM');
  assert.equal(await reason(), 'node_digest_mismatch');
  writeFileSync(node, 'longer program');
  assert.equal(await reason(), 'node_size_mismatch');
  copyFileSync(node, `${node}-copy`);
  rmSync(node);
  symlinkSync(`${node}-copy`, node);
  assert.equal(await reason(), 'node_not_regular_file');
});

test('the digest follows the folders, by the bytes of their names', async t => {
  const { runnerDir } = await release(t);
  const record = (path: string) =>
    `${path}\0${Buffer.byteLength(path)}\0${createHash('sha256').update(path).digest('hex')}\n`;
  const records = ['a/x', 'a-b', 'bin/start.mjs', 'z', 'é'].map(record).join('');
  const expected = createHash('sha256').update(`vesk-local-runner-tree:v1\n${records}`).digest('hex');
  assert.equal(await localRunnerTreeDigest(runnerDir), expected);
});

test('a development build takes the Runner that it is shown, and never one that a link leads to', async t => {
  const folder = emptyFolder(t);
  const elsewhere = put(join(folder, 'elsewhere.mjs'));
  const runnerDir = join(folder, 'runner');
  const main = put(join(runnerDir, 'main.mjs'));
  symlinkSync(elsewhere, join(runnerDir, 'link.mjs'));
  const bin = { other: './main.mjs', 'vesk-local-runner': './link.mjs' };
  put(join(runnerDir, 'package.json'), JSON.stringify({ version: '0.2.0', bin, hostKeyStdin: true }));
  const node = put(join(folder, 'bin/node'), '', 0o755);
  const resolve = async (env: NodeJS.ProcessEnv) => {
    const found = await resolveLocalRunnerInstall({
      platform: 'linux',
      isPackaged: false,
      resourcesPath: '',
      appPath: join(folder, 'app'),
      execPath: '/app',
      home: folder,
      env,
    });
    return found.ok ? found.install : found.code;
  };
  const expected = { runnerDir, entry: main, version: '0.2.0', hostProof: true, mode: 'dev', baseArgs: [main] };
  assert.deepEqual(await resolve({ VESKBRELL_LOCAL_RUNNER_DIR: runnerDir, PATH: `relative:${dirname(node)}` }), {
    ...expected,
    command: node,
    modeEnv: {},
  });
  const started = await resolve({
    VESKBRELL_LOCAL_RUNNER_ENTRY: put(join(runnerDir, 'src/start.ts')),
    VESKBRELL_LOCAL_RUNNER_NODE: 'node',
  });
  assert.partialDeepStrictEqual(started, { runnerDir, version: '0.2.0' });
  if (!existsSync('/usr/local/bin/node'))
    assert.partialDeepStrictEqual(started, { command: '/app', modeEnv: { [RUN_AS_NODE]: '1' } });
  assert.equal(await resolve({ VESKBRELL_LOCAL_RUNNER_DIR: 'runner' }), 'runner_not_installed');
});

test('the folders of the Runner are its user’s alone, and its socket fits into an address', t => {
  const folder = emptyFolder(t);
  const temp = join(folder, 't');
  mkdirSync(temp);
  const short = join(folder, 'short');
  mkdirSync(join(short, 'local-runner'), { recursive: true });
  chmodSync(join(short, 'local-runner'), 0o755);
  const paths = prepareLocalRunnerPaths(short, { temp });
  assert.deepEqual([paths.socketRelocated, statSync(paths.dataDir).mode & 0o777], [false, 0o700]);
  const long = join(folder, 'l'.repeat(90));
  const moved = prepareLocalRunnerPaths(long, { temp });
  assert.ok(moved.socketRelocated && moved.socketPath.startsWith(join(temp, 'vesk-lr-')));
  assert.equal(prepareLocalRunnerPaths(long, { temp }).socketPath, moved.socketPath);
  assert.throws(() => prepareLocalRunnerPaths(short, { uid: 4_242 }), { code: 'runner_dir_foreign_owner' });
  const linked = join(folder, 'linked');
  mkdirSync(linked);
  symlinkSync(short, join(linked, 'local-runner'));
  assert.throws(() => prepareLocalRunnerPaths(linked), { code: 'runner_dir_invalid' });

  const install = { mode: 'dev', runnerDir: '', entry: '/r.ts', version: null, command: '/node' } as const;
  const started = { ...install, baseArgs: ['/r.ts'], modeEnv: {}, hostProof: true };
  assert.ok(buildLocalRunnerArgs(started, paths, 'http://core').includes(paths.socketPath));
  const env = buildLocalRunnerEnv(started, {
    HOME: '/home/李',
    TMPDIR: '/t//',
    PATH: '/mine',
    SHELL: '/bin/zsh',
    AWS_KEY: 'x',
  });
  assert.partialDeepStrictEqual(env, { HOME: '/home/李', TMPDIR: '/t', SHELL: '/bin/zsh' });
  assert.ok(!('AWS_KEY' in env) && !env['PATH']?.includes('/mine'));
  assert.throws(() => buildLocalRunnerEnv(started, {}, { MY_TOKEN: 'x' }), { code: 'child_env_name_not_allowed' });
});

test('versions, digests and switches are read as people and Runners write them', async t => {
  const versions: [string | null, string | null, number][] = [
    ['1.2.10', '1.2.9', 1],
    ['1.2', '1.2.0', 0],
    ['1.2.0-beta', '1.2.0', 1],
    [null, '0.1.0', -1],
    [null, null, 0],
  ];
  for (const [a, b, order] of versions) assert.equal(compareRunnerVersions(a, b), order, `${a} ${b}`);

  const digest = 'ab'.repeat(32);
  assert.equal(normalizeCodeDigest(` SHA256:${digest.toUpperCase()} `), digest);
  assert.equal(parseCodeDigestOutput(`a log line\r\n${digest}\r\n\n`), digest);
  assert.equal(parseCodeDigestOutput('{"codeDigest":null}'), null);
  const folder = emptyFolder(t);
  const run = async (script: string, timeoutMs = 5_000) => {
    const entry = put(join(folder, 'r.mjs'), script);
    const install = { mode: 'dev', runnerDir: folder, entry, version: null, command: process.execPath } as const;
    const result = await runRunnerCodeDigest(
      { ...install, baseArgs: [entry], modeEnv: {}, hostProof: true },
      process.env,
      { timeoutMs },
    );
    return result.ok ? result.digest : result.reason;
  };
  assert.equal(await run(`console.log('${digest}')`), digest);
  assert.equal(await run('process.exit(2)'), 'digest_command_failed');
  assert.equal(await run('console.log("none")'), 'digest_output_invalid');
  assert.equal(await run('setInterval(() => {}, 1000)', 300), 'digest_command_timeout');

  assert.equal(isSwitchedOn('appScript', { VESKBRELL_DESKTOP_APP_SCRIPT: ' OFF ' }, true), false);
  assert.equal(isSwitchedOn('appScript', { VESKBRELL_DESKTOP_APP_SCRIPT: 'yes' }, true), true);
  const none = { fileConvert: null, engineManager: null };
  const packaged = { isPackaged: true, hasConversionSet: true };
  assert.equal(Object.keys(runnerSwitchVariables({}, packaged, none)).length, 6);
  assert.deepEqual(
    runnerSwitchVariables(
      { VESKBRELL_RUNNER_FILE_CONVERT: '0' },
      { ...packaged, isPackaged: false },
      { ...none, fileConvert: true, engineManager: true },
    ),
    {
      VESK_RUNNER_ENGINE_MANAGER: '1',
    },
  );
});
