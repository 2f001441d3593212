import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { ISOLATED_MEDIA_LIMITS, type IsolatedMediaViewState } from '../../window-contract/viewers/isolatedMedia.ts';
import { openArtifactPlayback } from './artifactPlayback.ts';
import { IsolatedMediaView } from './isolatedMediaView.ts';
import { MemoryMediaBody, openFileMediaBody } from './mediaBodies.ts';
import { parseMediaRange } from './mediaRange.ts';
import { sniffIsolatedMedia } from './mediaSniff.ts';
import { createIsolatedMediaSourceOpener } from './mediaSources.ts';
import { sweepStaleMediaTemp } from './privateMediaCopy.ts';
import { playedViews } from './testing/playedViews.ts';

const bytes = (...parts: (string | number[] | Uint8Array)[]) =>
  Buffer.concat(parts.map(part => (typeof part === 'string' ? Buffer.from(part, 'latin1') : Buffer.from(part))));
const big = (value: number) => [value >>> 24, (value >>> 16) & 255, (value >>> 8) & 255, value & 255];
const little = (value: number) => big(value).reverse();
const box = (type: string, ...body: Uint8Array[]) => {
  const content = Buffer.concat(body);
  return bytes(big(content.length + 8), type, content);
};
const FTYP = box('ftyp', bytes('isom', [0, 0, 2, 0]));
const movie = (scale: number, duration: number) =>
  bytes(FTYP, box('moov', box('mvhd', bytes(new Array(12).fill(0), big(scale), big(duration)))));
const chunk = (id: string, length: number, body: Uint8Array = Buffer.alloc(length)) => bytes(id, little(length), body);
const FORMAT = chunk('fmt ', 16, bytes([1, 0, 1, 0], little(100), little(100), [1, 0, 8, 0]));
const wav = (...chunks: Uint8Array[]) => bytes('RIFF', little(9), 'WAVE', ...chunks);
const SOUND = wav(FORMAT, chunk('LIST', 3, Buffer.alloc(4)), chunk('data', 9_999, Buffer.alloc(250)));

async function sniffed(data: Uint8Array, name: string | null, declaredMime: string | null = null) {
  const { size, readAt } = new MemoryMediaBody(data);
  const told = await sniffIsolatedMedia({ size, readAt, name, declaredMime });
  return told.ok ? `${told.kind} ${told.mimeType} ${told.durationSeconds}` : told.code;
}

test('a file plays as what its bytes are, where that is what it says', async () => {
  const webm = bytes([0x1a, 0x45, 0xdf, 0xa3], Buffer.alloc(20));
  const frame = (second: number) => bytes([0xff, second], Buffer.alloc(20));
  const cases: [Uint8Array, string | null, string | null, string][] = [
    [movie(1_000, 90_000), 'a.mp4', null, 'video video/mp4 90'],
    [movie(3, 37), 'a', 'audio/mp4', 'audio video/mp4 12.333'],
    [movie(1, 0xffff_ffff), 'a.mp4', null, 'video video/mp4 null'],
    [movie(0, 5), 'a.mp4', null, 'media_header_invalid'],
    [movie(1, 12 * 3_600 + 1), 'a.mp4', null, 'media_too_long'],
    [bytes(FTYP, big(99_999), 'moov'), 'a.mp4', null, 'media_header_invalid'],
    [bytes(FTYP, big(4), 'free'), 'a.mp4', null, 'media_header_invalid'],
    [bytes(FTYP, big(1), 'moov', big(0x20_0000), big(0)), 'a.mp4', null, 'media_header_invalid'],
    [bytes(FTYP, ...Array.from({ length: 64 }, () => box('free')), movie(1, 5)), 'a.mp4', null, 'video video/mp4 null'],
    [box('ftyp', bytes('heic', big(0))), 'a.mp4', null, 'media_type_unsupported'],
    [SOUND, 'a.wav', null, 'audio audio/wav 2.5'],
    [wav(chunk('data', 9)), 'a.wav', null, 'media_header_invalid'],
    [wav(chunk('fmt ', 14)), 'a.wav', null, 'media_header_invalid'],
    [webm, 'voice.weba', 'audio/webm', 'audio video/webm null'],
    [webm, 'clip.mp4', null, 'media_type_mismatch'],
    [webm, 'clip', null, 'media_type_unsupported'],
    [frame(0xfb), 'a.mp3', null, 'audio audio/mpeg null'],
    [frame(0xeb), 'a.mp3', null, 'media_type_unsupported'],
    [frame(0xf1), 'a.aac', null, 'audio audio/aac null'],
    [bytes('<html><script>alert()</script>'), 'a.mp4', 'video/mp4', 'media_type_unsupported'],
    [bytes(), 'a.mp4', null, 'media_empty'],
  ];
  for (const [data, name, mime, expected] of cases) assert.equal(await sniffed(data, name, mime), expected, expected);
});

test('one range at a time', () => {
  const cases: [string | null, unknown][] = [
    [null, null],
    ['bytes=0-', [0, 999]],
    [' bytes=0-0 ', [0, 0]],
    ['bytes=500-2000', [500, 999]],
    ['bytes=-200', [800, 999]],
    ['bytes=-5000', [0, 999]],
    ['bytes=-0', 'unsatisfiable'],
    ['bytes=1000-', 'unsatisfiable'],
    ['bytes=5-4', 'unsatisfiable'],
    ['bytes=-9999999999999999', 'unsatisfiable'],
    ['bytes=9999999999999999-', 'invalid'],
    ['bytes=-', 'invalid'],
    ['bytes=0-1,5-6', 'invalid'],
    ['Bytes=0-1', 'invalid'],
    ['bytes=00000000000000000-', 'invalid'],
  ];
  for (const [header, expected] of cases) {
    const told = parseMediaRange(header, 1_000);
    assert.deepEqual(told && typeof told === 'object' ? [told.start, told.end] : told, expected, String(header));
  }
});

test('a file on the disk is read through the one opening of it, and only where it is played', async () => {
  const folder = await fs.mkdtemp(join(tmpdir(), 'viewers-'));
  try {
    const [path, link] = [join(folder, 'a.wav'), join(folder, 'b.wav')];
    await fs.writeFile(path, SOUND);
    await fs.symlink(path, link);
    for (const [at, code] of [
      [folder, 'media_source_failed'],
      [link, 'media_source_failed'],
      [join(folder, 'none'), 'media_source_failed'],
    ] as const) {
      assert.deepEqual(await openFileMediaBody(at, 1e6), { ok: false, code });
    }
    assert.deepEqual(await openFileMediaBody(path, 10), { ok: false, code: 'media_too_large' });
    const opened = await openFileMediaBody(path, 1e6);
    assert.ok(opened.ok);
    const { body } = opened;
    await fs.rm(path);
    assert.deepEqual(await new Response(body.stream(4, 60)).bytes().then(Buffer.from), SOUND.subarray(4, 61));
    const lengths = [
      [body.size - 10, 100],
      [body.size, 1],
      [-1, 5],
      [0, 0],
    ].map(async ([at, length]) => (await body.readAt(at!, length!)).length);
    assert.deepEqual(await Promise.all(lengths), [10, 0, 0, 0]);
    const reader = body.stream(0, 10);
    body.dispose();
    assert.equal((await new Response(reader).bytes()).length, 0);

    const stale = join(folder, 'veskbrell-media-abc123');
    const others = ['veskbrell-media-abc12', 'veskbrell-media-abc-12', 'veskbrell-media-fresh1'];
    for (const name of [stale, ...others.map(one => join(folder, one))]) await fs.mkdir(name);
    await fs.writeFile(join(stale, 'media'), 'x');
    const old = new Date(Date.now() - 4_000_000);
    for (const name of [stale, ...others.slice(0, 2).map(one => join(folder, one))]) await fs.utimes(name, old, old);
    assert.equal(await sweepStaleMediaTemp({ tmpDir: folder }), 1);
    assert.deepEqual((await fs.readdir(folder)).sort(), ['b.wav', ...others].sort());
  } finally {
    await fs.rm(folder, { recursive: true });
  }
});

interface PlayedCore {
  /** Of the play route; the file route always has the file. */
  play: 'ranges' | 'whole' | 'none' | 'refuses' | 'lies' | 'changes';
}

test('Core plays in ranges, or lends a copy that leaves nothing on the disk', async () => {
  const asked: string[] = [];
  const now: PlayedCore = { play: 'ranges' };
  const digest = (data: Uint8Array) => `sha-256=:${createHash('sha256').update(data).digest('base64')}:`;
  const server = createServer((request, response) => {
    const isPlay = request.url!.includes('/play?');
    const range = /bytes=(\d+)-(\d+)/.exec(request.headers.range ?? '');
    asked.push(`${isPlay ? 'play' : 'file'} ${range?.[0] ?? ''}`);
    if (isPlay && now.play === 'none') return response.writeHead(404).end();
    if (isPlay && now.play === 'refuses') {
      response.writeHead(409, { 'content-type': 'application/json' });
      return response.end('{"error":{"code":"assistant_artifact_preview_not_delivered"}}');
    }
    const isOther = now.play === 'changes' && asked.length > 1;
    const headers = { 'content-type': 'application/octet-stream', 'content-digest': digest(isOther ? FORMAT : SOUND) };
    if (range && now.play !== 'whole') {
      const [start, end] = [Number(range[1]), Number(range[2])];
      const total = now.play === 'lies' ? 7 : SOUND.length;
      response.writeHead(206, { ...headers, 'content-range': `bytes ${start}-${end}/${total}` });
      return response.end(SOUND.subarray(start, end + 1));
    }
    response.writeHead(200, { ...headers, 'content-length': SOUND.length });
    return response.end(SOUND);
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const folder = await fs.mkdtemp(join(tmpdir(), 'viewers-'));
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const file = { artifactId: 'a', artifactVersionId: 'v', filePath: 'a/b.wav', byteLength: SOUND.length };
  const play = (kind: PlayedCore['play'], more = {}, token = 't', isWanted = () => true) => {
    now.play = kind;
    asked.length = 0;
    const core = { baseUrl, token: () => token };
    return openArtifactPlayback({ ...file, ...more }, { core, log: recordingLog(), tmpDir: folder, isWanted });
  };
  try {
    for (const [kind, via] of [
      ['ranges', 'play_range'],
      ['whole', 'play_copy'],
      ['none', 'file_copy'],
    ] as const) {
      const opened = await play(kind);
      assert.ok(opened.ok, kind);
      assert.equal(opened.via, via);
      assert.deepEqual(await fs.readdir(folder), [], 'nothing is left there');
      assert.deepEqual(Buffer.from(await new Response(opened.body.stream(10, 19)).bytes()), SOUND.subarray(10, 20));
      if (kind === 'ranges') assert.deepEqual(asked, ['play bytes=0-0', 'play bytes=10-19']);
      opened.body.dispose();
    }
    assert.deepEqual(await play('refuses'), { ok: false, code: 'media_strict_preview_required' });
    assert.deepEqual(await play('lies'), { ok: false, code: 'media_response_invalid' });
    assert.deepEqual(await play('whole', { byteLength: 5 }), { ok: false, code: 'media_response_invalid' });
    assert.deepEqual(await play('ranges', { byteLength: 0 }), { ok: false, code: 'media_empty' });
    assert.deepEqual(await play('ranges', {}, ''), { ok: false, code: 'not_signed_in' });
    assert.equal(asked.length, 0);
    assert.equal((await play('whole', {}, 't', () => false)).ok, false, 'nobody waits for the copy any more');
    assert.deepEqual(await fs.readdir(folder), []);
    const changed = await play('changes');
    assert.ok(changed.ok);
    await assert.rejects(new Response(changed.body.stream(0, 9)).bytes());
  } finally {
    server.close();
    await fs.rm(folder, { recursive: true });
  }
});

test('the player streams ranges to the account that opened it, and ends with it', async () => {
  const { platform, held, opened, load, ask, views } = playedViews();
  const told: IsolatedMediaViewState[] = [];
  const now = { account: 'mia' as string | null };
  const view = new IsolatedMediaView({
    ...platform,
    openSource: createIsolatedMediaSourceOpener({}),
    currentAccount: () => now.account,
    emit: state => void told.push(state),
  });
  const source = { kind: 'inline', base64: SOUND.toString('base64'), label: 'a.wav' };
  const opening = view.open({ viewId: 'a', source, title: 'A', bounds: { x: 0, y: 0, width: 10, height: 10 } });
  const { rules } = await opened();
  assert.match(held.row?.proxy ?? '', /^socks5:\/\/127\.0\.0\.1:9$/);
  const address = await load();
  rules.onLoaded?.();
  assert.equal((await opening).media?.durationSeconds, 2.5);
  assert.deepEqual([view.focus(), views[0]!.hasKeys], [true, true]);
  rules.onKey?.({ type: 'keyDown', key: 'Escape' } as Electron.Input);
  assert.deepEqual([told.at(-1)?.escape, view.state().escape], [true, undefined], 'the window is told, once');
  const size = SOUND.length;
  for (const [range, status, length, told] of [
    [null, 200, size, null],
    ['bytes=0-', 206, size, `bytes 0-${size - 1}/${size}`],
    ['bytes=-20', 206, 20, `bytes ${size - 20}-${size - 1}/${size}`],
    ['bytes=0-1,5-6', 416, 0, `bytes */${size}`],
  ] as const) {
    const answer = await ask(address, { headers: range ? { Range: range } : {} });
    const { headers } = answer;
    const got = [answer.status, (await answer.bytes()).length, headers.get('content-range')];
    assert.deepEqual(got, [status, length, told], String(range));
  }
  now.account = 'zoe';
  assert.equal((await ask(address)).status, 403);
  assert.deepEqual([view.state().code, view.holdsBody()], ['media_view_account_changed', false]);
  assert.equal(views[0]!.isInWindow, false);
  assert.equal((await ask(address)).status, 410);

  const refusals: [object, string][] = [
    [{ ...source, base64: Buffer.from('<html>').toString('base64') }, 'media_type_unsupported'],
    [{ kind: 'evidence', localRef: `runner_evidence_${'a'.repeat(32)}` }, 'media_view_request_invalid'],
    [{ kind: 'bound_file', rootId: 'r', path: 'a.wav' }, 'media_source_unavailable'],
    [{ ...source, base64: 'A'.repeat(22_369_626) }, 'media_too_large'],
  ];
  for (const [one, code] of refusals) assert.equal((await view.open({ viewId: 'b', source: one })).code, code);
  assert.equal(ISOLATED_MEDIA_LIMITS.maxPlayers, 1);
  await view.close();
  assert.equal(told.at(-1)?.status, 'idle');
});
