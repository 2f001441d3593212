/** Files of messages between this process and a local Core, with somebody signed in. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { RateLimitCircuit } from '../../../core-adapter/core-access/rateLimitCircuit.ts';
import { systemClock } from '../../../shared/clock.ts';
import { recordingLog } from '../../../shared/log.ts';
import { createLocalCore } from '../../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../../stand-ins/core/testDesktop.ts';
import type { AttachmentUploadProgress } from '../../../window-contract/requests/attachments.ts';
import { VeskConversationScopes } from '../../shared/core-requests/conversationScopes.ts';
import { createHubRequests } from '../../shared/core-requests/fetchJson.ts';
import { openAttachments } from '../attachments.ts';
import { openAttachmentService } from '../requests/attachmentService.ts';

export async function startTestFiles(t: TestContext) {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  const home = mkdtempSync(join(tmpdir(), 'attachments-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const log = recordingLog();
  const bases = { bff: core.bffUrl, gateway: core.gatewayUrl };
  const clock = systemClock;
  const { fetchJson } = createHubRequests({ log, clock, circuit: new RateLimitCircuit(log.warn, clock), bases });
  const userToken = () => desktop.token;
  const shown: string[] = [];
  /** What the person does in boxes of the system, and with the clipboard. */
  const boxes = { picked: null as string | null, answer: 'confirmed', copied: '', hasPasted: true };
  const ended = new Set<() => unknown>();
  const store = { get: () => undefined, set() {} };
  const scopes = new VeskConversationScopes();
  const service = openAttachmentService({
    gatewayBaseUrl: core.gatewayUrl,
    allowImageBytes: () => false,
    bffBaseUrl: core.bffUrl,
    fetchJson,
    userToken,
    ownerKey: () => 'owner',
    ledger: { record() {} },
    attachments: openAttachments({ bffBaseUrl: core.bffUrl, fetchJson, userToken, store }),
    store,
    scopes,
    homeDir: home,
    appDataDirs: [join(home, 'app-data')],
    downloadsDir: () => home,
    showItemInFolder: path => void shown.push(path),
    pickFolder: async () => boxes.picked,
    confirmFolder: async () => boxes.answer,
    isInProject: () => false,
    runnerRequest: async () => ({}),
    clipboard: { read: async () => [], readText: async () => boxes.copied },
    pasteGesture: { consume: () => boxes.hasPasted },
    onSessionEnded: listener => ended.add(listener),
    log,
  });
  t.after(service.stop);

  /** Pushes a file as the page does: piece by piece, each after the answer to the last. */
  async function push(uploadKey: string, bytes: Uint8Array, size = 262_144): Promise<boolean> {
    for (let at = 0; at < bytes.length; at += size) {
      const piece = bytes.slice(at, at + size);
      const answer = await service.uploader.pushChunk(uploadKey, piece, at + size >= bytes.length);
      if (!answer.ok) return false;
    }
    return true;
  }
  async function upload(uploadKey: string, fileName: string, bytes: Uint8Array, more: object = {}) {
    const progress: AttachmentUploadProgress[] = [];
    const asked = { uploadKey, conversationId: 'c1', fileName, mimeType: '', stream: { size: bytes.length }, ...more };
    const outcome = service.uploader.upload(asked, told => void progress.push(told));
    const wasTaken = await push(uploadKey, bytes);
    return { outcome: await outcome, progress, wasTaken };
  }
  const endSession = () => Promise.all([...ended].map(end => end()));
  return { boxes, core, desktop, home, service, shown, push, upload, endSession, log, scopes };
}
