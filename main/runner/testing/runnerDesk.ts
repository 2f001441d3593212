/** The Runner's host with a real Runner of our own, on one data folder that outlives each start of the application. */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { TestContext } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { endRunner } from '../../../stand-ins/runner/dataFolder.ts';
import { ASKED_FILE, type Switches, setSwitches } from '../../../stand-ins/runner/switches.ts';
import type { LocalRunnerStatus } from '../../../window-contract/requests/runner/runnerHost.ts';
import { generateIdentity } from '../../device-node/keys/deviceIdentityCore.ts';
import type { PairingStorage } from '../connection/hostPairing.ts';
import type { LocalRunnerHostTimings } from '../host/lifecycle.ts';
import { type LocalRunnerHub, type LocalRunnerPlatform, openLocalRunner } from '../openLocalRunner.ts';

export const quickTimings: Partial<LocalRunnerHostTimings> = {
  healthTimeoutMs: 300,
  healthIntervalMs: 50,
  socketPollMs: 10,
  socketWaitMs: 30_000,
  shutdownGraceMs: 300,
  staleRunnerExitMs: 600,
  reattachGraceMs: 100,
};

const keyring: PairingStorage = {
  isEncryptionAvailable: () => true,
  isPlainText: () => false,
  encryptString: text => Buffer.from(text).map(byte => byte ^ 7),
  decryptString: bytes => Buffer.from(bytes.map(byte => byte ^ 7)).toString(),
};
const WITHIN_MS = 20_000;

export function runnerDesk(t: TestContext) {
  const userData = mkdtempSync(join(tmpdir(), 'host-'));
  const dataFolder = join(userData, 'local-runner');
  mkdirSync(dataFolder, { mode: 0o700 });
  const stops: (() => void)[] = [];
  t.after(() => {
    for (const stop of stops) stop();
    endRunner(dataFolder);
    rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
  });

  function open(platform: Partial<LocalRunnerPlatform> = {}, hub: Partial<LocalRunnerHub> = {}) {
    const log = recordingLog();
    const told: LocalRunnerStatus[] = [];
    const heard: [channel: string, payload: unknown][] = [];
    let changed = () => {};
    const runner = openLocalRunner(
      {
        platform: process.platform,
        isPackaged: false,
        resourcesPath: '',
        appPath: userData,
        execPath: process.execPath,
        userData,
        appVersion: '1.1.1',
        hostName: () => 'desk',
        secureStorage: keyring,
        automation: () => ({ automated: false, reasons: [] }),
        sshAuthSock: null,
        env: {
          PATH: process.env['PATH'],
          VESKBRELL_LOCAL_RUNNER_DIR: resolve(import.meta.dirname, '../../../stand-ins/runner'),
        },
        setTrayLine() {},
        confirmHeldDeletion: null,
        pickFolder: async () => null,
        openPath: async () => '',
        showItemInFolder() {},
        confirmer: null,
        pickFile: async () => null,
        openExternal: async () => {},
        onSystemSleep() {},
        logTail: async () => ({ entries: [], truncated: false, bytes: 2 }),
        log,
        ...platform,
        timings: { ...quickTimings, ...platform.timings },
      },
      {
        coreUrl: 'http://127.0.0.1:9',
        deviceId: () => 'device_test',
        remoteApprovalKey: { resolve: async () => ({ state: 'none', reason: 'signed_out' }) },
        onPolled() {},
        onSessionEnded() {},
        ownerKey: () => null,
        isAutoCreated: () => false,
        isDeskReady: () => false,
        device: generateIdentity,
        signedHeaders: () => ({}),
        identity: () => ({ ownerKey: null, deviceNodeId: null, userToken: null, deviceToken: null }),
        coreRequest: async () => Promise.reject(new Error('No Core')),
        userRequest: async () => ({ ok: false, status: 0, data: null }),
        remoteStartAccepted() {},
        previewView: () => null,
        deviceStatus: () => ({ online: false, deviceNodeId: '', reason: 'not_signed_in' }),
        sendToRenderer(channel, payload) {
          heard.push([channel, payload]);
          if (channel === 'localRunner:status') told.push(payload as LocalRunnerStatus);
          changed();
        },
        ...hub,
      },
    );
    stops.push(() => runner.stop({ signal: null }));
    const status = () => runner.handlers['localRunner:getStatus']();
    return {
      ...runner,
      log,
      told,
      heard,
      status,
      /** Waits for it, also when it has been so before; the reason tells which. */
      async until(lifecycle: LocalRunnerStatus['lifecycle'], detail?: string): Promise<LocalRunnerStatus> {
        const end = performance.now() + WITHIN_MS;
        for (;;) {
          const now = status();
          if (now.lifecycle === lifecycle && (detail === undefined || now.detail === detail)) return now;
          if (performance.now() > end) {
            throw new Error(
              `Not ${lifecycle} (${detail}) but ${now.lifecycle} (${now.detail}).\n${log.lines.join('\n')}`,
            );
          }
          await new Promise<void>(next => {
            changed = next;
            setTimeout(next, 100);
          });
        }
      },
    };
  }

  return {
    userData,
    dataFolder,
    open,
    /** Takes the place of the switches before. */
    set: (switches: Switches) => setSwitches(dataFolder, switches),
    asked: (): [method: string, params: Record<string, unknown>][] => {
      const file = join(dataFolder, ASKED_FILE);
      const lines = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
      return lines.map(line => JSON.parse(line));
    },
    /** Of the Runner that holds the folder now. */
    owner: (): number => JSON.parse(readFileSync(join(dataFolder, 'owner.json'), 'utf8')).pid,
  };
}
