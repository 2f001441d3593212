import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import type { RunnerMediaSettings } from '../install/spawnConfig.ts';
import { createRunnerConfig } from './runnerConfig.ts';

const noMedia: RunnerMediaSettings = {
  bundledDir: null,
  enableTools: false,
  builtinSkillsDir: null,
  enableFfmpegSkill: false,
  enableAppScript: false,
};

function setUp(t: TestContext, stored?: unknown) {
  const folder = mkdtempSync(join(tmpdir(), 'config-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const dataDir = join(folder, 'data');
  const file = join(dataDir, 'config.json');
  const log = recordingLog();
  const held = { isUp: false, media: noMedia };
  if (stored !== undefined) {
    mkdirSync(dataDir);
    writeFileSync(file, typeof stored === 'string' ? stored : JSON.stringify(stored));
  }
  const config = createRunnerConfig({
    link: { current: () => null },
    dataDir,
    isUp: () => held.isUp,
    converterTimeoutMs: 1,
    log,
    media: () => held.media,
  });
  return {
    config,
    held,
    file,
    log,
    text: () => readFileSync(file, 'utf8'),
    written: () => JSON.parse(readFileSync(file, 'utf8')),
  };
}

test('a switch changes itself alone, and says when a running Runner has not read it', async t => {
  const network = { policies: { a: 1 }, defaultOutbound: false, loopback: [1] };
  const { config, held, written, text } = setUp(t, { other: 1, network, last: 2 });
  assert.deepEqual(await config.setNetworkDefaultOutbound(true), {
    ok: true,
    value: { defaultOutbound: true, restartRequired: false },
  });
  held.isUp = true;
  const { ok, value } = (await config.setMcpLocalChannel(true)) as { ok: true; value: object };
  assert.deepEqual([ok, value], [true, { localChannel: true, restartRequired: true }]);
  assert.deepEqual(written(), {
    other: 1,
    network: { ...network, defaultOutbound: true },
    last: 2,
    mcp: { localChannel: true },
  });
  assert.deepEqual(Object.keys(written()), ['other', 'network', 'last', 'mcp']);
  assert.ok(text().endsWith('}\n'));
});

test('where there is no file yet it is made, for its owner alone', async t => {
  const { config, written, file } = setUp(t);
  assert.deepEqual(await config.getDocumentSettings(), {
    ok: true,
    value: { ocr: { enabled: false, pagesPerDocument: 20 }, converter: { source: 'not_reported' } },
  });
  assert.deepEqual(await config.getLocalModel(), { ok: true, value: null });
  await config.setDocumentOcr(true);
  assert.deepEqual(written(), { documents: { ocr: { enabled: true } } });
  assert.equal(statSync(file).mode & 0o777, 0o600);
});

test('a section that the Runner would refuse blocks its own switch, and nothing is mended', async t => {
  const refused = { ok: false, code: 'runner_config_invalid' };
  for (const ocr of [{ enabled: 'yes' }, { pagesPerDocument: 0 }, { pagesPerDocument: 2.5 }, { unknown: 1 }, []]) {
    const { config, text } = setUp(t, { documents: { ocr } });
    const before = text();
    assert.deepEqual([await config.getDocumentSettings(), await config.setDocumentOcr(true)], [refused, refused]);
    assert.equal(text(), before);
    assert.equal((await config.setNetworkDefaultOutbound(true)).ok, true);
  }
  for (const damaged of ['[]', '{"a":']) {
    const { config, text } = setUp(t, damaged);
    assert.deepEqual([await config.getMcpChannelSettings(), await config.setMcpLocalChannel(true)], [refused, refused]);
    assert.equal(text(), damaged);
  }
  const { config, file } = setUp(t, {});
  rmSync(file);
  symlinkSync('/etc/hostname', file);
  assert.deepEqual(await config.setDocumentOcr(true), refused);
  assert.deepEqual(await setUp(t).config.setDocumentOcr('true'), refused);
});

test('only a model on this computer is taken, and its last key takes the section along', async t => {
  const { config, written } = setUp(t, { agent: { localModel: { endpoint: 'https://127.0.0.1', model: 'm' } } });
  assert.deepEqual(await config.getLocalModel(), { ok: true, value: null });
  const far = await config.setLocalModel({ endpoint: 'http://models.example', model: 'm' });
  assert.equal(!far.ok && far.code, 'local_model_endpoint_not_loopback');
  await config.setLocalModel({ endpoint: 'http://127.0.0.1:11434', model: ' qwen ' });
  assert.deepEqual(written(), { agent: { localModel: { endpoint: 'http://127.0.0.1:11434/', model: 'qwen' } } });
  await config.setLocalModel(null);
  assert.deepEqual(written(), {});
});

test('before a start the Runner learns where its tools are, and what was written elsewhere stays', t => {
  const ours = (place: string) => `/Applications/Old.app/Contents/Resources/${place}`;
  const { config, held, written, file, text } = setUp(t, {
    media: { bundledDir: ours('ffmpeg'), tools: false },
    skills: { builtinDir: ours('local-runner/skills-builtin') },
    fileTools: { convertEngineDir: '/opt/mine' },
    appScript: 'broken',
  });
  held.media = { ...noMedia, convertEngineDir: null, enableAppScript: true };
  config.applyRunnerMediaConfig();
  assert.deepEqual(written(), {
    media: { tools: false },
    fileTools: { convertEngineDir: '/opt/mine' },
    appScript: { enabled: true },
  });
  const { mtimeNs } = statSync(file, { bigint: true });
  config.applyRunnerMediaConfig();
  assert.equal(statSync(file, { bigint: true }).mtimeNs, mtimeNs, 'nothing changed, nothing written');

  held.media = { ...noMedia, disableAppScript: true, enableTools: true, builtinSkillsDir: '/app/skills' };
  config.applyRunnerMediaConfig();
  assert.deepEqual(written(), {
    media: { tools: true },
    fileTools: { convertEngineDir: '/opt/mine' },
    appScript: { enabled: false },
    skills: { builtinDir: '/app/skills' },
  });
  writeFileSync(file, '[]');
  config.applyRunnerMediaConfig();
  assert.equal(text(), '[]');
});
