import { deviceBffRoutes, deviceRoutes } from '../../../core-contracts/device-node/routes.ts';
import { recordingLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { signInAtPage } from '../../../stand-ins/core/account/signInPage.ts';
import { createLocalCore, type LocalCore, type LocalCoreOptions } from '../../../stand-ins/core/localCore.ts';
import { createTestDesktop } from '../../../stand-ins/core/testDesktop.ts';
import type { AuthUpdate, StepUpChange } from '../../../window-contract/requests/account.ts';
import { DesktopDeviceOwnerConflict } from '../../device-node/desktopDevice.ts';
import { createHubRequests } from '../../shared/core-requests/fetchJson.ts';
import { openAccount } from '../openAccount.ts';
import { createIdentityLifetime } from '../session/identityLifetime.ts';
import type { AccountView } from '../session/sessionEnd.ts';
import type { MessageBox } from '../sign-in/authCallback.ts';
import { openTestStore } from './openTestStore.ts';

type Person = Parameters<typeof signInAtPage>[1];

interface TestAccountOptions {
  env?: Record<string, string>;
  starts?: boolean;
  port?: number;
  payment?: LocalCoreOptions['payment'];
  /** The next start of the same computer. */
  restarts?: {
    clock: TestClock;
    core: LocalCore;
    desktop: ReturnType<typeof createTestDesktop>;
    disk: ReturnType<typeof openTestStore>;
  };
}

/** The account as the hub has it, at a local Core of its own, with a person whom the test plays. */
export async function accountOnCore(
  t: { after(work: () => unknown): void },
  { env = {}, starts = true, port = 0, payment, restarts }: TestAccountOptions = {},
) {
  const clock = restarts?.clock ?? new TestClock();
  const core = restarts?.core ?? (await createLocalCore({ clock, ...(payment && { payment }) }));
  if (!restarts) t.after(core.close);
  const log = recordingLog();
  const disk = restarts ? { ...restarts.disk, ...restarts.disk.open() } : openTestStore(t);
  const requests = createHubRequests({ log, clock });
  const desktop = restarts?.desktop ?? createTestDesktop(core);
  const lifetime = createIdentityLifetime();
  const bases = { bff: core.bffUrl, gateway: core.gatewayUrl };

  const told: AuthUpdate[] = [];
  /** What the admin console heard of its second sign-in. */
  const stepUps: StepUpChange[] = [];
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
  const runs = { success: true, stopped: Promise.resolve() };
  /** Who hears of the end of a session may take a while. */
  const ends = { heard: null as Promise<void> | null };
  const views: AccountView[] = [];
  const system = { badge: '', notifications: [] as { title: string; body: string }[], isOnline: true, wake: () => {} };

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
      notices: {
        setBadge: text => void (system.badge = text),
        notificationsSupported: () => true,
        showNotification: async words => system.notifications.push(words) > 0,
      },
      isOnline: () => system.isOnline,
      onWake(listener) {
        system.wake = listener;
        return () => {};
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
      ...requests,
      cooldown: { remainingMs: () => 0 },
      deviceId: () => desktop.deviceId,
      async registerDesktopDevice(token) {
        await account.pendingSignOut.flush();
        desktop.token = token;
        const { status, body } = await desktop.register();
        done.push(`registered ${status}`);
        if (status === 409) throw new DesktopDeviceOwnerConflict();
        if (status === 200) disk.secrets.setStoredSecret('desktopDeviceToken', body.deviceToken);
      },
      async notifySessionEnded(reason) {
        if (ends.heard) await ends.heard;
        done.push(`ended ${reason}`);
      },
      async unregisterDesktopDevice(token) {
        const path = deviceBffRoutes.unlink.path({ deviceId: desktop.deviceId });
        const headers = { Authorization: `Bearer ${token}` };
        const { ok, status } = await requests.fetchJson(bases.bff + path, { method: 'DELETE', headers });
        if (!ok) throw new Error(`Unlink failed (HTTP ${status})`);
      },
      accountViews: () => views,
      forgetHiddenStarts: () => void done.push('hidden starts forgotten'),
      forgetAttachments: () => void done.push('attachments forgotten'),
      async cancelRuns(source) {
        const { success, stopped } = runs;
        await stopped;
        done.push(`runs stopped for ${source}`);
        return { success, cancelled: 0, results: [] };
      },
      forgetRunsAndTasks: () => void done.push('runs forgotten'),
      refreshVaultWatchers: () => {},
      sendToRenderer(channel: string, payload: unknown) {
        if (channel === 'admin:stepUpChanged') stepUps.push(payload as StepUpChange);
        else told.push(payload as AuthUpdate);
        for (const look of [...listeners]) look();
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
    stepUps,
    person,
    runs,
    ends,
    views,
    system,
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
