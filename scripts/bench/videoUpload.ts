/** What it costs this process to bring a video of 1 GB to Core, beside writing the same bytes plainly. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { openAttachments } from '../../main/attachments/attachments.ts';
import { createDesktopAttachmentUploader } from '../../main/attachments/uploads/attachmentUploader.ts';
import { createChatRequests } from '../../main/shared/core-requests/chatRequests.ts';
import { fetchJson } from '../../main/shared/core-requests/fetchJson.ts';
import { createStreamedRequests } from '../../main/shared/core-requests/streamedRequest.ts';
import type { LocalCore } from '../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import type { BenchResult } from '../bench.ts';

const MIB = 1024 * 1024;
const SIZE = 1024 * MIB;
const PART = 32 * MIB;
const PIECE = MIB / 4;
const MOST_MEMORY = 64 * MIB;

/** In a process of its own, whose memory is not counted. */
async function startCore(folder: string) {
  const script = `
    const { createLocalCore } = await import(${JSON.stringify(join(import.meta.dirname, '../../stand-ins/core/localCore.ts'))});
    const { bffUrl, gatewayUrl, people } = await createLocalCore({ folder: ${JSON.stringify(folder)} });
    console.log(JSON.stringify({ bffUrl, gatewayUrl, people }));`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [line] = await once(child.stdout, 'data');
  return { child, core: JSON.parse(String(line)) as LocalCore };
}

export async function run(): Promise<BenchResult[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const { child, core } = await startCore(folder);
  try {
    const desktop = createTestDesktop(core);
    await desktop.login();
    const userToken = () => desktop.token;
    const file = { conversationId: 'c', fileName: 'film.mp4', mimeType: 'video/mp4' };

    async function plainly(): Promise<number> {
      const { startUpload, uploadContent } = attachmentRoutes;
      const headers = { 'idempotency-key': crypto.randomUUID() };
      const body = { ...file, kind: 'user_video_attachment', byteLength: SIZE };
      const { upload } = (await desktop.ask(startUpload, startUpload.path(), { headers, body })).body;
      const part = Buffer.alloc(PART, 'p');
      const since = performance.now();
      for (let at = 0; at < SIZE; at += PART) {
        const sent = request(core.bffUrl + uploadContent.path({ uploadId: upload.uploadId }), {
          method: 'PUT',
          headers: {
            Authorization: `Bearer ${desktop.token}`,
            'Content-Type': 'application/octet-stream',
            'Content-Length': PART,
            'Content-Range': `bytes ${at}-${at + PART - 1}/${SIZE}`,
          },
        });
        sent.end(part);
        const [answer] = await once(sent, 'response');
        if (answer.statusCode >= 300) throw new Error(`Core answered ${answer.statusCode}.`);
        for await (const _ of answer);
      }
      return performance.now() - since;
    }

    const store = { get: () => undefined, set() {} };
    const uploader = createDesktopAttachmentUploader({
      ...openAttachments({ bffBaseUrl: core.bffUrl, fetchJson, userToken, store }),
      userToken,
      askBff: createChatRequests({ fetchJson, baseUrl: core.bffUrl, scopes: { headersFor: () => ({}) } }),
      streamed: createStreamedRequests({ baseUrl: core.bffUrl }),
      scopes: { headersFor: () => ({}), noteObjects() {} },
    });
    let most = 0;
    async function uploaded(): Promise<number> {
      const uploadKey = crypto.randomUUID();
      const since = performance.now();
      const outcome = uploader.upload({ ...file, uploadKey, stream: { size: SIZE } }, () => {});
      for (let at = 0; at < SIZE; at += PIECE) {
        // As it comes from the page: new bytes each time.
        await uploader.pushChunk(uploadKey, new Uint8Array(PIECE).fill(113), at + PIECE >= SIZE);
        if (at % PART === 0) most = Math.max(most, process.memoryUsage().rss);
      }
      const ended = await outcome;
      if (!ended.success) throw new Error(ended.error.code);
      return performance.now() - since;
    }

    const plain = await plainly();
    await pause(500);
    const idle = process.memoryUsage().rss;
    const ours = await uploaded();
    return [
      { name: 'a video of 1 GB goes up, beside the same bytes written plainly', ratio: ours / plain, aim: 1.5 },
      { name: 'its memory, beside 64 MB', ratio: (most - idle) / MOST_MEMORY, aim: 1 },
    ];
  } finally {
    child.kill();
    await once(child, 'exit');
    rmSync(folder, { recursive: true, force: true });
  }
}
