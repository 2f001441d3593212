import { deviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { recordingLog } from '../../../shared/log.ts';
import { settle, TestClock } from '../../../shared/testClock.ts';
import { createLocalCore } from '../../../stand-ins/core/localCore.ts';
import { signInAtPage } from '../../../stand-ins/core/signInPage.ts';
import { createTestDesktop } from '../../../stand-ins/core/testDesktop.ts';
import type { AuthUpdate } from '../../../window-contract/requests/account.ts';
import { DesktopDeviceOwnerConflict } from '../../device-node/desktopDevice.ts';
import { createHubRequests } from '../../ipc/fetchJson.ts';
import { createIdentityLifetime } from '../../ipc/identityLifetime.ts';
import type { MessageBox } from '../authCallback.ts';
import { desktopAuthAccountUrl } from '../desktopAuthIdentity.ts';
import { openAccount } from '../openAccount.ts';
import { openTestStore } from './openTestStore.ts';

type Person = Parameters<typeof signInAtPage>[1];

/** Sign-in as the hub has it, at a local Core of its own, with a person whom the test plays. */
export async function accountOnCore(
  t: { after(work: () => unknown): void },
  { env = {}, starts = true, port = 0 }: { env?: Record<string, string>; starts?: boolean; port?: number } = {},
) {
  const clock = new TestClock();
  const core = await createLocalCore({ clock });
  t.after(core.close);
  const log = recordingLog();
  const disk = openTestStore(t);
  const requests = createHubRequests({ log, clock });
  const desktop = createTestDesktop(core);
  const lifetime = createIdentityLifetime();
  const owed: string[] = [];
  const bases = { bff: core.bffUrl, gateway: core.gatewayUrl };

  const told: AuthUpdate[] = [];
  const listeners = new Set<() => void>();
  /** What happened, in order, beside what the window heard. */
  const done: string[] = [];
  const person = {
    /** Where the browser was sent. */
    opened: [] as string[],
    opens: (): Promise<void> => Promise.resolve(),
    boxes: [] as MessageBox[],
    notices: [] as MessageBox[],
    /** Answers the question whether to switch. */
    answers: (_box: MessageBox): Promise<number> => Promise.resolve(1),
  };
  const runs = { success: true };

  async function signOutOwed() {
    for (const token of owed.splice(0)) {
      const url = desktopAuthAccountUrl('logout', { coreBaseUrl: bases.gateway, bffBaseUrl: bases.bff }, {});
      await fetch(url, { method: 'POST', headers: { authorization: `Bearer ${token}` } });
    }
  }

  const account = openAccount(
    {
      window: {
        visible: () => true,
        bringToFront: () => void done.push('window to front'),
        ask(box) {
          person.boxes.push(box);
          return person.answers(box);
        },
        async notify(box) {
          person.notices.push(box);
        },
      },
      async openInBrowser(url) {
        await person.opens();
        person.opened.push(url);
      },
      locale: () => 'en',
      platform: 'linux',
      env,
      cpuModel: () => '',
      log,
      callbackAddress: { host: '127.0.0.1', port },
      clock,
    },
    {
      ...disk,
      lifetime,
      bases,
      fetchJson: requests.fetchJson,
      cooldown: { remainingMs: () => 0 },
      deviceId: () => desktop.deviceId,
      async registerDesktopDevice(token) {
        await signOutOwed();
        desktop.token = token;
        const { status, body } = await desktop.register();
        done.push(`registered ${status}`);
        if (status === 409) throw new DesktopDeviceOwnerConflict();
        if (status === 200) disk.secrets.setStoredSecret('desktopDeviceToken', body.deviceToken);
      },
      async notifySessionEnded(reason) {
        done.push(`ended ${reason}`);
      },
      queueSignOut: token => void owed.push(token),
      async cancelRuns(source) {
        done.push(`runs stopped for ${source}`);
        return { ...runs, cancelled: 0, results: [] };
      },
      forgetRunsAndTasks: () => void done.push('runs forgotten'),
      refreshVaultWatchers: () => {},
      sendToRenderer(_channel, payload) {
        told.push(payload as AuthUpdate);
        for (const look of [...listeners]) look();
      },
      async completeAdminSso(_token, grant, error, adopted) {
        done.push(`admin ${grant ? 'grant' : error} ${await adopted}`);
      },
    },
  );
  t.after(account.stop);
  if (starts) account.start();

  return {
    account,
    core,
    desktop,
    clock,
    log,
    disk,
    requests,
    lifetime,
    done,
    told,
    person,
    runs,
    /** The first thing that the window hears and that passes, now or as soon as it comes. */
    hears(passes: (update: AuthUpdate) => boolean): Promise<AuthUpdate> {
      return new Promise(resolve => {
        const look = () => {
          const found = told.find(passes);
          if (!found) return;
          listeners.delete(look);
          resolve(found);
        };
        listeners.add(look);
        look();
      });
    },
    /** Starts a sign-in, and answers the address with which the browser comes back. */
    async fromBrowser(as: Person = core.people.user, provider = 'google'): Promise<string> {
      const answer = await account.browserSignIn.handleAuthStartOAuth(provider);
      if (!answer.success) throw new Error(answer.error);
      return signInAtPage(person.opened.at(-1)!, as);
    },
    /** Holds back the answer to the next registration of this computer. */
    holdRegistration() {
      const held = Promise.withResolvers<void>();
      core.steer(deviceRoutes.register, { until: held.promise, times: 1 });
      return held.resolve;
    },
  };
}

/** The same address, as the system would hand it over. */
export const asDeepLink = (address: string): string => `veskbrell://auth/callback${new URL(address).search}`;

/** For what neither the window nor Core hears of. */
export async function until(holds: () => boolean): Promise<void> {
  while (!holds()) await settle();
}
