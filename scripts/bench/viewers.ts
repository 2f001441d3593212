/** How long a large picture holds this process until its view has it, and how much is read of a long film to seek in it. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { readArtifactMedia } from '../../main/attachments/reads/artifactFiles.ts';
import type { CoreReads } from '../../main/shared/core-requests/readBytes.ts';
import { openArtifactPlayback } from '../../main/viewers/artifactPlayback.ts';
import { createAttachedImageReader, createIsolatedImageSourceReader } from '../../main/viewers/imageSources.ts';
import { IsolatedImageView } from '../../main/viewers/isolatedImageView.ts';
import { IsolatedMediaView } from '../../main/viewers/isolatedMediaView.ts';
import { createIsolatedMediaSourceOpener } from '../../main/viewers/mediaSources.ts';
import { playedViews } from '../../main/viewers/testing/playedViews.ts';
import { recordingLog } from '../../shared/log.ts';
import type { IsolatedImageViewState } from '../../window-contract/viewers/isolatedImage.ts';
import type { BenchResult } from '../bench.ts';
import { median } from '../timing.ts';

const MIB = 1024 * 1024;
const version = { artifactId: 'a', artifactVersionId: 'v', mimeType: null };
const bounds = { x: 0, y: 0, width: 800, height: 600 };

/** Core in a process of its own: a picture of 8,000 × 5,000 pixels. */
const pictures = (byteLength: number) => `
  const { createHash } = require('node:crypto');
  const file = Buffer.alloc(${byteLength}, 7);
  file.write('\\x89PNG\\r\\n\\x1a\\n', 0, 'latin1');
  file.write('IHDR', 12, 'latin1');
  file.writeUInt32BE(8000, 16);
  file.writeUInt32BE(5000, 20);
  const headers = {
    'content-type': 'application/octet-stream',
    'content-length': file.length,
    'content-digest': 'sha-256=:' + createHash('sha256').update(file).digest('base64') + ':',
  };
  const server = require('node:http').createServer((_, answer) => answer.writeHead(200, headers).end(file));
  server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;

const HOLD_MAX_MS = 20;
const ROUNDS = 9;

const asked = { viewId: 'a', bounds };

interface Way {
  byteLength: number;
  open(view: IsolatedImageView, core: CoreReads): Promise<IsolatedImageViewState>;
}

const ofResult: Way = {
  byteLength: 30 * MIB,
  open: view =>
    view.open({ ...asked, source: { kind: 'artifact', ...version, filePath: 'a.png', byteLength: 30 * MIB } }),
};
/** As large as one may be that comes with a message. */
const attached: Way = {
  byteLength: 20 * MIB,
  open(view, core) {
    const read = createAttachedImageReader(core, () => ({}));
    const attachmentId = `assistant_attachment_${'a'.repeat(32)}`;
    return view.openRead(asked, () => read({ attachmentId, conversationId: 'c', name: 'a.png' }));
  },
};
const held = Buffer.alloc(5 * MIB, 7);
held.set(Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\x1f\x40\0\0\x13\x88', 'latin1'));
/** As large as Core writes one into a message itself. */
const base64 = held.toString('base64');
const heldByPage: Way = {
  byteLength: held.length,
  open: view => view.open({ ...asked, source: { kind: 'inline', base64 } }),
};

async function pictureHolds({ byteLength, open }: Way): Promise<number> {
  const core = spawn(process.execPath, ['-e', pictures(byteLength)], { stdio: ['ignore', 'pipe', 'inherit'] });
  try {
    const [port] = await once(core.stdout!, 'data');
    const gateway = { baseUrl: `http://127.0.0.1:${Number(port)}`, token: () => 't' };
    const holds: number[] = [];
    for (let round = -2; round < ROUNDS; round++) {
      const { platform, opened, load, ask } = playedViews();
      const view = new IsolatedImageView({
        ...platform,
        readSource: createIsolatedImageSourceReader({ readArtifactMedia: file => readArtifactMedia(file, gateway) }),
        emit() {},
      });
      let longest = 0;
      let last = performance.now();
      let isGoing = true;
      const tick = () => {
        const now = performance.now();
        longest = Math.max(longest, now - last);
        last = now;
        if (isGoing) setImmediate(tick);
      };
      tick();
      const opening = open(view, gateway);
      const { rules } = await opened();
      const picture = await ask(await load());
      for await (const piece of picture.body!) if (piece.length === 0) break;
      rules.onLoaded?.();
      if ((await opening).status !== 'open') throw new Error('The picture did not open.');
      isGoing = false;
      if (round >= 0) holds.push(longest);
    }
    return median(holds);
  } finally {
    core.kill();
  }
}

const FILM = 1024 * MIB;
const PLAYED = MIB;
const SEEKS = 40;

/** A sound of 1 GiB: how much of it Core sends for each byte that is played. */
async function seekReads(): Promise<number> {
  const head = Buffer.alloc(44);
  head.write('RIFF    WAVEfmt ', 0, 'latin1');
  head.writeUInt32LE(16, 16);
  head.writeUInt32LE(176_400, 28);
  head.write('data', 36, 'latin1');
  head.writeUInt32LE(FILM - 44, 40);
  let sent = 0;
  const server = createServer((request, answer) => {
    const [, start, end] = /bytes=(\d+)-(\d+)/.exec(request.headers.range ?? '')!.map(Number);
    const bytes = Buffer.alloc(end! - start! + 1);
    if (start! < head.length) head.copy(bytes, 0, start);
    sent += bytes.length;
    answer.writeHead(206, {
      'content-type': 'application/octet-stream',
      'content-digest': `sha-256=:${'A'.repeat(43)}=:`,
      'content-range': `bytes ${start}-${end}/${FILM}`,
    });
    answer.end(bytes);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const core = { baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, token: () => 't' };
  const { platform, opened, load, ask } = playedViews();
  const view = new IsolatedMediaView({
    ...platform,
    openSource: createIsolatedMediaSourceOpener({
      artifact: file => openArtifactPlayback(file, { core, log: recordingLog() }),
    }),
    currentAccount: () => 'mia',
    emit() {},
  });
  const source = { kind: 'artifact', ...version, filePath: 'a.wav', byteLength: FILM, previewDelivered: true };
  const opening = view.open({ viewId: 'a', source, bounds });
  const { rules } = await opened();
  const address = await load();
  rules.onLoaded?.();
  await opening;
  let played = 0;
  for (let seek = 0; seek < SEEKS; seek++) {
    const from = Math.floor((FILM / SEEKS) * ((seek * 17) % SEEKS));
    const answer = await ask(address, { headers: { Range: `bytes=${from}-` } });
    // The engine takes what it plays, and leaves the rest when it goes elsewhere.
    let taken = 0;
    for await (const piece of answer.body!) {
      taken += piece.length;
      if (taken >= PLAYED) break;
    }
    played += taken;
  }
  await view.close();
  server.close();
  return sent / played;
}

const pictureRow = async (which: string, way: Way): Promise<BenchResult> => ({
  name: `a picture of 40 megapixels ${which} opens: longest hold, of ${HOLD_MAX_MS} ms`,
  ratio: (await pictureHolds(way)) / HOLD_MAX_MS,
  aim: 1,
});

export async function run(): Promise<BenchResult[]> {
  return [
    await pictureRow('of a result', ofResult),
    await pictureRow('of a message', attached),
    await pictureRow('that the page holds', heldByPage),
    { name: 'seeking in 1 GiB of sound: bytes read for each that is played', ratio: await seekReads(), aim: 1.1 },
  ];
}
