/** A signed-in desktop with a real Runner of our own, and a folder for it to work in. */

import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { createNativeApprovalConfirmer } from '../../approvals/nativeApprovalConfirm.ts';
import { deviceOnCore } from '../../device-node/testing/deviceOnCore.ts';
import type { NativeConfirmOutcome } from '../../shared/native/personAsked.ts';
import { askAsPage } from '../../shared/window/testing/askAsPage.ts';
import { createJsonFileHostStore } from '../folders/hostStore.ts';
import { openRunnerServices, type RunnerServices, type RunnerServicesOptions } from '../openRunnerServices.ts';
import { startTestRunner, type TestRunnerOptions } from './testRunner.ts';

const timings = {
  healthTimeoutMs: 10_000,
  coreRequestTimeoutMs: 10_000,
  bindingCreateTimeoutMs: 10_000,
  previewStartTimeoutMs: 10_000,
};

export async function boundDesk(
  t: Pick<TestContext, 'after'>,
  options: Pick<TestRunnerOptions, 'switches' | 'requestTimeoutMs'> & Partial<RunnerServicesOptions> = {},
) {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'home-')));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const { switches, requestTimeoutMs, ...changed } = options;
  const runner = await startTestRunner(t, {
    ...(switches && { switches }),
    ...(requestTimeoutMs && { requestTimeoutMs }),
    onRequest: (method, params) => services.requests.answer(runner.connection, method, params),
  });
  const device = await deviceOnCore(t);
  await device.actions.register({});

  const log = recordingLog();
  const told: [channel: string, payload: unknown][] = [];
  const heard = new Set<() => void>();
  const boxes: Electron.MessageBoxOptions[] = [];
  /** What the person does in the next boxes, and what happens while one is open. */
  const person = {
    picks: null as string | null,
    presses: 1,
    outcome: 'confirmed' as NativeConfirmOutcome,
    meanwhile: async () => {},
  };
  const owner = { key: 'owner-a' as string | null };
  const confirmer = createNativeApprovalConfirmer({
    person: {
      log,
      automation: () => ({ automated: false, reasons: [] }),
      async showMessageBox(box) {
        boxes.push(box);
        await person.meanwhile();
        return { response: person.presses };
      },
    },
  });
  const services: RunnerServices = openRunnerServices({
    link: runner.link,
    intake: runner.intake,
    timings,
    log,
    confirmer,
    home,
    userData: join(home, 'app-data'),
    store: createJsonFileHostStore(join(home, 'host.json'), log),
    settings: () => ({
      defaultPreset: 'project_work',
      defaultDataPolicy: 'local_project_cloud_model',
      agentDispatch: true,
    }),
    allowsStrongIsolation: () => true,
    unavailable: () => null,
    isRunning: () => true,
    syncRemoteApprovalKey() {},
    coreRequest: device.actions.request,
    coreUrl: device.core.gatewayUrl,
    signedHeaders: device.actions.signedHeaders,
    device: () => device.held.identity,
    transport: 'host_relay',
    appVersion: '1.1.1',
    ownerKey: () => owner.key,
    identity: () => ({
      ownerKey: owner.key,
      deviceNodeId: device.actions.deviceNodeId,
      userToken: device.held.userToken,
      deviceToken: device.held.deviceToken,
    }),
    async userRequest(method, path) {
      const headers = { authorization: `Bearer ${device.held.userToken}` };
      const answer = await fetch(device.core.bffUrl + path, { method, headers });
      return { ok: answer.ok, status: answer.status, data: await answer.json() };
    },
    previewView: () => null,
    remoteStartAccepted() {},
    isAutoCreated: () => false,
    isDeskReady: () => device.held.deviceToken !== '',
    async confirmHeldDeletion() {
      await person.meanwhile();
      return person.outcome;
    },
    pickFolder: async () => person.picks,
    pickFile: async () => null,
    openExternal: async () => {},
    isStopping: () => false,
    logTail: async () => ({ entries: [], truncated: false, bytes: 2 }),
    showItemInFolder() {},
    openPath: async () => '',
    deviceName: () => 'desk',
    emit(channel, payload) {
      told.push([channel, payload]);
      for (const look of [...heard]) look();
    },
    ...changed,
  });
  const { handlers } = services;
  const asPage = askAsPage(handlers);

  return {
    runner,
    device,
    services,
    handlers,
    asPage,
    log,
    told,
    boxes,
    person,
    owner,
    home,
    ask: (method: string, params: object = {}) => runner.connection.rpc.request(method, params),
    /** The payload of the first event, past or to come, that fits. */
    until<Payload>(channel: string, fits: (payload: Payload) => boolean = () => true): Promise<Payload> {
      return new Promise(resolve => {
        const look = () => {
          const found = told.find(([name, payload]) => name === channel && fits(payload as Payload));
          if (!found) return;
          heard.delete(look);
          resolve(found[1] as Payload);
        };
        heard.add(look);
        look();
      });
    },
    /** Binds a folder of the home with these files. */
    async bind(files: Readonly<Record<string, string>> = {}, name = 'site') {
      const path = join(home, name);
      mkdirSync(path);
      for (const [file, content] of Object.entries(files)) {
        mkdirSync(dirname(join(path, file)), { recursive: true });
        writeFileSync(join(path, file), content);
      }
      person.picks = path;
      const bound = await asPage('localRunner:bindFolder', null);
      if (!bound.ok) throw new Error(`Not bound: ${bound.code}`);
      return { path, rootId: bound.value.binding.rootId, binding: bound.value.binding };
    },
    /** Runs a command of the shell there, as the assistant would. */
    run: (rootId: string, script: string) =>
      runner.connection.rpc.request('process.run', {
        argv: ['sh', '-c', script],
        purpose: 'user_run',
        rootId,
        writable: true,
      }) as Promise<{ runId: string }>,
  };
}
