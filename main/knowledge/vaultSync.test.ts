import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { settle, TestClock } from '../../shared/testClock.ts';
import { until } from '../../shared/testing/until.ts';
import type { VaultSyncUpdate } from '../../window-contract/requests/vault.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import { noteLoss } from '../shared/platform/lostAnswers.ts';
import { askAsPage } from '../shared/window/testing/askAsPage.ts';
import { createVaultGrants, type VaultAuthorization, vaultRootHash } from './vaultGrants.ts';
import { textHash } from './vaultPaths.ts';
import { registerVaultSyncIpc, VaultSync } from './vaultSync.ts';

const home = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'home-')));
after(() => fs.rmSync(home, { recursive: true }));
const hex = (at: number) => String(at).padStart(32, '0');
const nodeId = `device_node_${hex(1)}`;
const source = `knowledge_source_${hex(1)}`;
type Answer = (body: JsonRecord) => unknown;

/** With what an earlier start has stored, or anew. */
function setUp(stored = new Map<string, unknown>()) {
  const root = fs.mkdtempSync(join(home, 'notes-'));
  fs.writeFileSync(join(root, 'a.md'), 'A');
  const clock = new TestClock();
  const sent: [path: string, body: JsonRecord][] = [];
  const events: VaultSyncUpdate[] = [];
  const answers: Record<string, Answer> = {
    connect: () => ({ source: { sourceId: source }, vault: { deviceNodeId: nodeId }, sync: null }),
  };
  const state = { owner: 'mia' as string | null, picked: root as string | null, whilePicking() {} };
  let changed: (name: string | null) => void = () => {};
  const vault = new VaultSync({
    clock,
    homeDir: home,
    log: recordingLog(),
    requestPoll() {},
    defaultVaultPath: () => home,
    store: { get: key => stored.get(key) as never, set: (key, value) => void stored.set(key, structuredClone(value)) },
    hashCache: { scope: () => new Map(), replace() {}, drop() {} },
    ownerKey: () => state.owner,
    deviceNodeId: () => nodeId,
    async coreRequest(_method, path, body) {
      const step = path.replace('/v2/device-nodes/desktop/vault/', '').replace(/[a-z]+_[a-z_]*\d{32}\//g, '');
      sent.push([step, body as JsonRecord]);
      return (await answers[step]?.(body as JsonRecord)) ?? {};
    },
    userRequest: async () => ({ ok: true, status: 200, data: {} }),
    async pickFolder() {
      state.whilePicking();
      return state.picked;
    },
    emit: event => void events.push(event),
    watch(_root, listener) {
      changed = listener;
      return { close() {} };
    },
  });
  const steps = () => sent.splice(0).map(([step]) => step);
  /** Core has this to do, once. */
  function queue(step: 'claim' | 'writes/claim', kind: string, args: JsonRecord) {
    const both = { taskId: `vault_task_${hex(1)}`, generation: 1, fence: 1 };
    const rootHash = (stored.get('knowledgeVaults') as { rootHash: string }[])[0]!.rootHash;
    answers[step] = () => {
      answers[step] = () => ({ work: null });
      return {
        work: {
          task: { ...both, kind, nodeId, sourceId: source },
          lease: { ...both, leaseId: `vault_lease_${hex(1)}`, leaseToken: 't' },
          arguments: { sourceId: source, rootHash, ...args },
        },
      };
    };
  }
  return {
    vault,
    clock,
    sent,
    steps,
    events,
    answers,
    state,
    root,
    stored,
    queue,
    change: (name: string) => changed(name),
  };
}
const write = (path: string, content: string) => ({
  writeId: `vault_write_${hex(path.length)}`,
  path,
  mode: 'write',
  expectedHash: null,
  content,
  contentHash: textHash(content),
});

test('a folder becomes a vault by the pick of the person, and for their account alone', async () => {
  const { vault, state, answers, root, stored, sent } = setUp();
  const ask = askAsPage(registerVaultSyncIpc(vault));
  const refused = async (code: string, options?: unknown) => {
    const answer = await ask('knowledgeVault:connect', options);
    assert.equal(!answer.success && answer.code, code);
    assert.deepEqual(vault.list(), []);
  };
  await refused('vault_vesk_invalid', { path: '/etc' });
  for (const [picked, code] of [
    ['/', 'vault_root_too_broad'],
    [home, 'vault_root_too_broad'],
    [join(home, '..'), 'vault_root_too_broad'],
    [join(root, 'none'), 'vault_root_invalid'],
  ] as const) {
    state.picked = picked;
    await refused(code);
  }
  state.picked = root;
  const { connect } = answers;
  answers['connect'] = () => ({ source: { sourceId: source }, vault: { deviceNodeId: 'other' } });
  await refused('vault_connect_invalid');
  answers['connect'] = body => {
    state.owner = 'ada';
    return connect!(body);
  };
  await refused('vault_account_changed');
  state.owner = 'mia';
  answers['connect'] = connect!;
  sent.length = 0;
  state.whilePicking = () => void (state.owner = 'ada');
  await refused('vault_account_changed');
  assert.deepEqual(sent, [], 'Core is asked nothing in the next one’s name');
  Object.assign(state, { owner: 'mia', whilePicking() {} });
  answers['connect'] = () => {
    state.owner = 'ada';
    noteLoss();
    throw new Error('The line was cut.');
  };
  await refused('vault_account_changed');
  assert.equal(sent.length, 1, 'and nothing a second time');
  state.owner = 'mia';
  answers['connect'] = () => {
    answers['connect'] = connect!;
    noteLoss();
    throw new Error('The line was cut.');
  };
  const first = await vault.connect();
  assert.deepEqual(await vault.connect(), first);
  assert.equal((stored.get('knowledgeVaults') as unknown[]).length, 1);
  assert.doesNotMatch(JSON.stringify(sent), new RegExp(root));
  state.owner = 'ada';
  assert.deepEqual(vault.list(), []);
  await assert.rejects(vault.sync(source), { code: 'vault_not_authorized_on_device' });
  assert.equal((await vault.revoke(source)).revoked, false);
  state.owner = 'mia';
  assert.equal(vault.list()[0]?.revokedAt, null, 'and nobody else ends it');
});

test('a folder that one person is connecting is no vault of the next, nor one agent’s that of another', () => {
  const { root, state } = setUp();
  const stored: VaultAuthorization[] = [];
  const store = { get: () => stored, set() {} };
  const grants = createVaultGrants({ store, ownerKey: () => state.owner, deviceNodeId: () => nodeId });
  const grant = grants.grantOf(root, 'mia', null, '');
  grants.pending.set(grant.rootHash, grant);
  assert.equal(grants.rootFor(grant.rootHash, source), root);
  stored.push({ ...grant, sourceId: source });
  assert.equal(grants.grantOf(root, 'mia', null, '').sourceId, source);
  assert.equal(grants.grantOf(root, 'mia', `personal_agent_${hex(1)}`, '').sourceId, null);
  grants.pending.set(grant.rootHash, { ...grant, sourceId: source });
  assert.equal(
    grants.rootFor(grant.rootHash, `knowledge_source_${hex(2)}`),
    root,
    'connected again, by another number',
  );
  stored.length = 0;
  state.owner = 'ada';
  assert.throws(() => grants.rootFor(grant.rootHash, source), { code: 'vault_not_authorized_on_device' });
});

test('work that is for another computer, or whose parts don’t belong together, is left alone', async () => {
  for (const wrong of [{ nodeId: `device_node_${hex(2)}` }, { sourceId: `knowledge_source_${hex(2)}` }, { fence: 2 }]) {
    const { vault, answers, queue, steps } = setUp();
    await vault.connect();
    await settle();
    queue('claim', 'vault.read_batch', { files: [{ path: 'a.md' }] });
    const claim = answers['claim']!;
    answers['claim'] = body => {
      const { work } = claim(body) as { work: { task: object } | null };
      return { work: work && { ...work, task: { ...work.task, ...wrong } } };
    };
    steps();
    await vault.poll();
    assert.ok(!steps().some(step => step.startsWith('tasks/')), JSON.stringify(wrong));
  }
});

test('no note leaves the computer, and none is written, once the vault is disconnected or somebody else is signed in', async () => {
  for (const end of ['revoke', 'account'] as const) {
    const { vault, steps, state, answers, queue, root, events } = setUp();
    await vault.connect();
    await settle();
    const stop = async () => {
      if (end === 'account') state.owner = 'ada';
      else await vault.revoke(source);
    };
    // The claim's answer is on its way while the grant ends.
    queue('claim', 'vault.read_batch', { files: [{ path: 'a.md' }] });
    queue('writes/claim', 'vault.write', { writes: [write('b.md', 'B')] });
    const claim = answers['claim']!;
    answers['claim'] = async body => {
      const work = claim(body);
      await stop();
      return work;
    };
    steps();
    await vault.poll();
    const told = steps();
    assert.ok(!told.includes('tasks/read-batch') && !told.includes('writes/tasks/complete'), told.join());
    assert.equal(fs.existsSync(join(root, 'b.md')), false);
    if (end === 'revoke') {
      assert.ok(told.includes('tasks/fail'));
      assert.equal(events.at(-1)?.phase, 'task_failed');
    }
  }
  // Somebody else signs in while Core refuses what was read: they neither answer for it nor hear of it.
  const { vault, steps, state, answers, queue, events } = setUp();
  await vault.connect();
  await settle();
  queue('claim', 'vault.read_batch', { files: [{ path: 'a.md' }] });
  answers['tasks/read-batch'] = () => {
    state.owner = 'ada';
    throw new NativeArtifactError('evidence_invalid', 'No.', { status: 400 });
  };
  steps();
  await vault.poll();
  const told = steps();
  assert.deepEqual([told.includes('tasks/read-batch'), told.includes('tasks/fail')], [true, false]);
  assert.equal(events.at(-1)?.phase, 'task_started');
});

test('a vault that is disconnected while its folder is being chosen again stays so, at Core too', async () => {
  const { vault, answers, steps } = setUp();
  await vault.connect();
  await settle();
  const { connect } = answers;
  answers['connect'] = async body => {
    await vault.revoke(source);
    return connect!(body);
  };
  steps();
  assert.deepEqual(await vault.connect(), { status: 'cancelled' });
  assert.notEqual(vault.list()[0]?.revokedAt, null);
  assert.deepEqual(steps(), ['connect', 'sources/revoke', 'sources/revoke']);
});

test('a vault that is connected again while Core still hears of its end is there at Core afterwards', async () => {
  const { vault, answers, steps, clock } = setUp();
  await vault.connect();
  await clock.advance(1_000);
  const arrives = Promise.withResolvers<object>();
  answers['sources/revoke'] = () => arrives.promise;
  steps();
  const ends = vault.revoke(source);
  const connects = vault.connect();
  await settle();
  assert.deepEqual(steps(), ['sources/revoke']);
  arrives.resolve({});
  assert.equal((await ends).coreConfirmed, true);
  assert.equal((await connects).status, 'connected');
  assert.equal(steps()[0], 'connect');
  assert.equal(vault.list().at(-1)?.revokedAt, null);
});

test('no note is written any more once the person has switched that off', async () => {
  const { vault, answers, queue, root } = setUp();
  await vault.connect();
  await settle();
  queue('writes/claim', 'vault.write', { writes: [write('b.md', 'B')] });
  const claim = answers['writes/claim']!;
  answers['writes/claim'] = async body => {
    const work = claim(body);
    await vault.setWriteBack(source, { enabled: false });
    return work;
  };
  await vault.poll();
  assert.equal(fs.existsSync(join(root, 'b.md')), false);
  // Somebody may have switched it on again from elsewhere.
  queue('writes/claim', 'vault.write', { writes: [write('b.md', 'B')] });
  await vault.poll();
  assert.equal(fs.existsSync(join(root, 'b.md')), true);
});

test('while the drive of a vault is gone, Core hears of no missing note and writes none', async () => {
  const { vault, clock, steps, queue, root, events, stored } = setUp();
  await vault.connect();
  await settle();
  const drive = `${root}-drive`;
  const shows = (trouble: string | null) =>
    until(`The vault’s trouble is ${trouble}`, () => vault.list()[0]?.trouble === trouble);
  const isOld = () =>
    stored.set('knowledgeVaults', [{ ...(stored.get('knowledgeVaults') as [object])[0], root: null }]);
  for (const before of [() => {}, isOld]) {
    before();
    fs.renameSync(root, drive);
    fs.mkdirSync(root);
    steps();
    events.length = 0;
    queue('claim', 'vault.enumerate', {});
    queue('writes/claim', 'vault.write', { writes: [write('b.md', 'B')] });
    await vault.poll();
    const told = steps();
    assert.deepEqual(
      told.filter(step => /tasks/.test(step)),
      ['tasks/fail', 'writes/tasks/fail'],
    );
    await shows('vault_root_changed');
    assert.deepEqual(fs.readdirSync(root), []);
    assert.ok(events.some(event => event.phase === 'folder_changed'));
    await clock.advance(10_000);
    assert.ok(!steps().includes('sources/sync'), 'what stands there now is not listed');
    await assert.rejects(vault.connect(), { code: 'vault_root_unavailable' }, 'not even when it is picked');

    fs.rmdirSync(root);
    fs.renameSync(drive, root);
    queue('writes/claim', 'vault.write', { writes: [write('b.md', 'B')] });
    await vault.poll();
    await shows(null);
    await vault.poll();
    await clock.advance(2_000);
    assert.ok(steps().includes('sources/sync'), 'it may have been changed elsewhere');
    assert.deepEqual(fs.readdirSync(root).sort(), ['a.md', 'b.md']);
    fs.rmSync(join(root, 'b.md'));
  }

  // It came back from a backup: the person chooses it again, and it is the same vault.
  fs.renameSync(root, drive);
  fs.cpSync(drive, root, { recursive: true });
  await shows('vault_root_changed');
  await vault.connect();
  assert.deepEqual(
    vault.list().map(({ trouble }) => trouble),
    [null],
  );

  // One that was made anew may have got the number of the old one.
  const [grant] = stored.get('knowledgeVaults') as VaultAuthorization[];
  stored.set('knowledgeVaults', [{ ...grant, root: { ...grant!.root, born: '1' } }]);
  await settle();
  queue('claim', 'vault.enumerate', {});
  steps();
  await vault.poll();
  assert.ok(steps().includes('tasks/fail'));
});

test('notes on a mapped drive are written, also by a grant of an older version', async t => {
  const { vault, state, queue, root, stored, steps } = setUp();
  // As on Windows: one way to ask for the real path goes to the server, the other stays with the letter.
  const letter = `${root}-z`;
  fs.symlinkSync(root, letter);
  const ofOld = fs.realpathSync;
  const keepsLetter = (path: string) => (path.startsWith(letter) ? path : ofOld(path));
  fs.realpathSync = Object.assign(keepsLetter, { native: ofOld.native }) as typeof ofOld;
  syncBuiltinESMExports();
  t.after(() => {
    fs.realpathSync = ofOld;
    syncBuiltinESMExports();
  });
  state.picked = letter;
  const writes = async (name: string) => {
    queue('writes/claim', 'vault.write', { writes: [write(name, 'B')] });
    steps();
    await vault.poll();
    assert.ok(steps().includes('writes/tasks/complete'));
    assert.equal(fs.readFileSync(join(root, name), 'utf8'), 'B');
  };
  await vault.connect();
  await settle();
  await writes('b.md');
  const [grant] = stored.get('knowledgeVaults') as VaultAuthorization[];
  const old = { ...grant!, rootPath: letter, rootHash: vaultRootHash(nodeId, letter) };
  stored.set('knowledgeVaults', [old]);
  await writes('bb.md');
  await vault.connect();
  assert.deepEqual(stored.get('knowledgeVaults'), [old], 'and it is the same vault when it is chosen again');
});

test('notes that are written are never reported as failed', async () => {
  const { vault, clock, steps, answers, queue, root, events } = setUp();
  await vault.connect();
  await settle();
  queue('writes/claim', 'vault.write', { writes: [write('b.md', 'B')] });
  let tries = 0;
  answers['writes/tasks/complete'] = () => {
    tries++;
    if (tries < 3) throw new NativeArtifactError('core_unreachable', 'Gone.');
    return {};
  };
  steps();
  const polled = vault.poll();
  let isOver = false;
  void polled.then(() => (isOver = true));
  // The files are real: their end is waited for, and Core's silence is passed over.
  for (let at = 0; at < 2_000 && !isOver; at++) {
    if (tries > 0) await clock.advance(1_000);
    else await new Promise(go => setTimeout(go, 5));
  }
  assert.equal(tries, 3);
  assert.ok(!steps().includes('writes/tasks/fail'));
  assert.equal(fs.readFileSync(join(root, 'b.md'), 'utf8'), 'B');
  const last = events.at(-1);
  assert.deepEqual(last?.phase === 'task_succeeded' && last.summary, { written: 1, conflicts: 0, failed: 0 });
});

test('claims keep still after a 429, and those for writing alone where Core writes nothing', async () => {
  const { vault, clock, steps, answers } = setUp();
  await vault.connect();
  await settle();
  answers['writes/claim'] = () => {
    throw new NativeArtifactError('core_http_404', 'None.', { status: 404 });
  };
  steps();
  await vault.poll();
  await vault.poll();
  assert.deepEqual(steps(), ['claim', 'writes/claim', 'claim']);
  answers['claim'] = () => {
    throw new NativeArtifactError('busy', 'Busy.', { status: 429, retryAfterMs: 5_000 });
  };
  await vault.poll();
  steps();
  await clock.advance(29_000);
  await vault.poll();
  assert.deepEqual(steps(), []);
  await clock.advance(1_000);
  await vault.poll();
  assert.deepEqual(steps(), ['claim']);
});

test('changes within a moment are one request, and one during it another', async () => {
  const { vault, clock, steps, answers, change } = setUp();
  await vault.connect();
  await settle();
  const syncs = () => steps().filter(step => step === 'sources/sync');
  syncs();
  let finish = () => {};
  answers['sources/sync'] = () => new Promise(done => (finish = () => done({ created: true })));
  const pass = (ms: number) => clock.advance(ms);
  change('a.md');
  await pass(1_500);
  change('a.md');
  change('.obsidian/workspace.json');
  await pass(1_500);
  assert.deepEqual(syncs(), []);
  await pass(500);
  assert.deepEqual(syncs(), ['sources/sync']);
  change('a.md');
  await pass(2_000);
  assert.deepEqual(syncs(), []);
  finish();
  await settle();
  await pass(2_000);
  assert.deepEqual(syncs(), ['sources/sync']);
});

test('notes that were edited while Core was away, or nobody watched, are read once it can be reached', async () => {
  const { vault, clock, steps, answers, change, stored } = setUp();
  const syncs = async () => {
    await vault.poll();
    await clock.advance(2_000);
    return steps().filter(step => step === 'sources/sync').length;
  };
  await vault.connect();
  assert.equal(await syncs(), 0, 'Core reads by itself what was connected just now');
  for (const [error, asksAgain] of [
    [new NativeArtifactError('core_unreachable', 'Gone.'), 1],
    [new NativeArtifactError('busy', 'Busy.', { status: 429 }), 1],
    [new NativeArtifactError('core_http_502', 'Away.', { status: 502 }), 1],
    [new NativeArtifactError('vault_refused', 'No.', { status: 403 }), 0],
  ] as const) {
    answers['sources/sync'] = () => Promise.reject(error);
    change('a.md');
    await clock.advance(2_000);
    assert.equal(vault.list()[0]?.isBehind, asksAgain === 1, error.code);
    answers['sources/sync'] = () => ({ created: true });
    steps();
    assert.deepEqual([await syncs(), await syncs()], [asksAgain, 0], error.code);
  }
  const next = setUp(stored);
  next.vault.refreshWatchers();
  await next.vault.poll();
  await next.clock.advance(2_000);
  await next.vault.poll();
  await next.clock.advance(2_000);
  assert.equal(next.steps().filter(step => step === 'sources/sync').length, 1, 'after a start');
});

test('Core hears that a vault was disconnected as soon as it can be reached, from the same account', async () => {
  const { vault, answers, stored } = setUp();
  const isUnconfirmed = (of: VaultSync) => of.list().some(one => one.isUnconfirmed);
  answers['sources/revoke'] = () => Promise.reject(new NativeArtifactError('core_unreachable', 'Gone.'));
  await vault.connect();
  assert.equal((await vault.revoke(source)).coreConfirmed, false);
  assert.ok(isUnconfirmed(vault));

  const next = setUp(stored);
  const revokes = async () => {
    await next.vault.poll();
    await settle();
    return next.steps().filter(step => step === 'sources/revoke').length;
  };
  next.state.owner = 'ada';
  assert.equal(await revokes(), 0);
  next.state.owner = 'mia';
  assert.deepEqual([await revokes(), await revokes()], [1, 0]);
  assert.equal(next.events.at(-1)?.phase, 'revoked');
  assert.equal(isUnconfirmed(next.vault), false);

  // Connected again before that, it is to stay.
  await vault.connect();
  await vault.revoke(source);
  await vault.connect();
  assert.deepEqual([isUnconfirmed(vault), await revokes()], [false, 0]);
});
