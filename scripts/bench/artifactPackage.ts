/** How much memory this process takes while a package of 500 MB is saved as a folder. */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openArtifacts } from '../../main/artifacts/openArtifacts.ts';
import { type CoreRequest, createCoreRequest } from '../../main/device-node/coreRequest.ts';
import type { DeviceNodeOptions } from '../../main/device-node/deviceNode.ts';
import type { DeviceTaskHandler } from '../../main/device-node/deviceTaskRun.ts';
import { silentLog } from '../../shared/log.ts';
import type { BenchResult } from '../bench.ts';

const MIB = 1024 * 1024;
const FILES = 10;
const FILE = 50 * MIB;
const MOST_MEMORY = 64 * MIB;

/** Sends one such file to whoever asks, from a process whose memory is not counted. */
async function startServer() {
  const script = `
    const { createServer } = await import('node:http');
    const piece = Buffer.alloc(${MIB}, 'a');
    const server = createServer(async (_request, response) => {
      for (let at = 0; at < ${FILE}; at += piece.length) {
        if (!response.write(piece)) await new Promise(resolve => response.once('drain', resolve));
      }
      response.end();
    }).listen(0, '127.0.0.1', () => console.log(server.address().port));`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [line] = await once(child.stdout, 'data');
  return { child, coreBaseUrl: `http://127.0.0.1:${String(line).trim()}` };
}

function digestOfOne(): string {
  const hash = createHash('sha256');
  const piece = Buffer.alloc(MIB, 'a');
  for (let at = 0; at < FILE; at += MIB) hash.update(piece);
  return hash.digest('hex');
}

export async function run(): Promise<BenchResult[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const { child, coreBaseUrl } = await startServer();
  try {
    const contentDigest = digestOfOne();
    const grants = Array.from({ length: FILES }, (_, at) => {
      const grantId = `delivery_grant_${String(at).padStart(32, '0')}`;
      return {
        grantId,
        contentDigest,
        byteLength: FILE,
        fileName: 'film',
        relativePath: `parts/${at}.bin`,
        deliveryUrl: `/v1/artifact-delivery/content/${grantId}/${'t'.repeat(43)}`,
        expiresAt: '2999-01-01',
      };
    });
    const plan = { planId: 'p', authorizationVersion: 1, confirmationChallenge: 'c' };
    const node = { coreBaseUrl, getUserToken: () => 'token', log: silentLog } as unknown as DeviceNodeOptions;
    const download = createCoreRequest(node, () => {});
    const planned = { status: 200, data: { commandId: `command_${'0'.repeat(32)}`, plan, grants }, response: null };
    const request = (async (method, path, options) =>
      options?.raw ? download(method, path, options) : planned) as CoreRequest;

    const handlers: DeviceTaskHandler[] = [];
    const stored = new Map<string, unknown>();
    const nothing = () => {};
    const { handlers: asked } = openArtifacts(
      {
        folders: { documents: folder, downloads: folder, home: folder },
        showSaveDialog: async () => null,
        pickFolder: async () => folder,
        chooseArtifactLibraryRoot: async () => null,
        showItemInFolder: nothing,
        openPath: async () => '',
        log: silentLog,
      },
      {
        store: { get: key => stored.get(key), set: (key, value) => void stored.set(key, value) },
        device: {
          request,
          deviceNodeId: 'node',
          attachConfirmedCommands: nothing,
          attachTaskHandler: handler => void handlers.push(handler),
          onDeviceCredentialRejected: () => nothing,
        },
        contextKey: () => 'me',
        requestPoll: nothing,
        sendToRenderer: nothing,
        sendGatedApproval: () => Promise.reject(new Error('Nothing is confirmed here.')),
      },
    );
    await asked['artifactNative:preparePackage'](null, {
      artifactId: 'a',
      artifactVersionId: 'v',
      format: 'folder',
      title: 'Films',
    });
    const exporting = handlers.find(one => one.capability === 'artifact.native.export')!;
    const save = (at: number) => {
      const lease = { taskId: `t${at}`, leaseId: 'l', leaseToken: 's', generation: 1, fence: 1 };
      const work = { task: {}, lease, args: { grantId: grants[at]!.grantId } };
      return exporting.execute(work, { coreGet: async () => null, checkpoint: nothing });
    };
    // With the first file everything is loaded that it takes.
    await save(0);
    const before = process.memoryUsage().rss;
    let most = before;
    const timer = setInterval(() => {
      most = Math.max(most, process.memoryUsage().rss);
    }, 10);
    for (let at = 1; at < FILES; at++) await save(at);
    clearInterval(timer);
    return [
      { name: 'a package of 500 MB as a folder: memory, of 64 MB', ratio: (most - before) / MOST_MEMORY, aim: 1 },
    ];
  } finally {
    child.kill();
    rmSync(folder, { recursive: true, force: true });
  }
}
