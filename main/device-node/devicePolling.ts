/** Keeps this computer claiming what Core has for it to do, and still while nobody could need that. */
import { coreActivity } from '../../core-adapter/core-access/coreActivity.ts';
import type { ProductContext } from '../../core-adapter/core-access/productContext.ts';
import { createListeners } from '../../shared/listeners.ts';
import type { Log } from '../../shared/log.ts';
import type { OpenDeviceNode } from './openDeviceNode.ts';
import { type DevicePollOutcome, failedPollOutcome, SKIPPED } from './polling/devicePollOutcome.ts';
import {
  type DevicePollPauseReason,
  deviceNodePollPauseReasonOf,
  RunStartWhileHidden,
} from './polling/devicePollPause.ts';
import {
  DESKTOP_DEVICE_CLAIM_WAIT_MS,
  DEVICE_POLL_STARTUP_DELAY_MS,
  DevicePollScheduler,
  type DevicePollSchedulerOptions,
} from './polling/devicePollScheduler.ts';
import { type AskedWindow, windowActivityOf } from './polling/idlePollPolicy.ts';

interface Emitter<Event extends string> {
  on(event: Event, listener: () => void): unknown;
  removeListener(event: Event, listener: () => void): unknown;
}

export type PolledWindow = AskedWindow & Emitter<'show' | 'restore' | 'focus' | 'hide' | 'minimize'>;

export interface DevicePollingOptions {
  node: {
    actions: Pick<
      OpenDeviceNode['actions'],
      | 'deviceNodeId'
      | 'poll'
      | 'furtherLanes'
      | 'hasPendingCommands'
      | 'desktopRunInProgress'
      | 'keepsClaimingWhileHidden'
      | 'resetRegistrationBackoff'
    >;
    desktop: Pick<OpenDeviceNode['desktop'], 'desktopDeviceMetadata' | 'registerDesktopDevice'>;
  };
  /** Empty when signed out. */
  getUserToken(): string;
  /** Nothing may register this computer again for a person who is leaving. */
  signOutInFlight(): boolean;
  currentContextBinding(): ProductContext | null;
  refreshProductContextInBackground(userToken: string): void;
  mainWindow(): PolledWindow | null;
  power: Emitter<'suspend' | 'resume'>;
  /** Vault tasks are claimed after each poll, so that no poll may wait at Core while there are some. */
  hasRecentVaultWork?(): boolean;
  /** Looks whether messages wait for this device. */
  nudgeDeviceQueue?(): void;
  log: Pick<Log, 'info' | 'warn'>;
  activity?: typeof coreActivity;
  pacing?: Pick<DevicePollSchedulerOptions, 'clock' | 'coolDownMs' | 'random'>;
}

export function createDevicePolling(options: DevicePollingOptions) {
  const { node, getUserToken, currentContextBinding, mainWindow, log, activity = coreActivity } = options;
  const { hasRecentVaultWork = () => false } = options;
  const { actions, desktop } = node;
  const runStartWhileHidden = new RunStartWhileHidden();
  const polled = createListeners<[outcome: DevicePollOutcome]>(error =>
    log.warn('A listener to the device poll failed.', error),
  );
  const pollers: DevicePollScheduler[] = [];
  let stop: (() => void) | null = null;

  const mainWindowHiddenForDevicePoll = () => windowActivityOf(mainWindow()) === 'hidden';
  const signedIn = () => getUserToken() !== '' && !options.signOutInFlight() && currentContextBinding() !== null;

  function deviceNodePollPauseReason(): DevicePollPauseReason | null {
    const desktopRunInProgress = actions.desktopRunInProgress();
    runStartWhileHidden.noteCoreClaim(desktopRunInProgress);
    return deviceNodePollPauseReasonOf({
      hidden: mainWindowHiddenForDevicePoll(),
      pendingCommands: actions.hasPendingCommands(),
      vaultRecent: hasRecentVaultWork(),
      desktopRunInProgress,
      runStartedWhileHidden: runStartWhileHidden.active(),
      signedIn: signedIn(),
    });
  }

  /** After a start without Core nobody knows yet where the person works. */
  function pauseReason(): DevicePollPauseReason | null {
    const reason = deviceNodePollPauseReason();
    const userToken = getUserToken();
    const lacksContext = userToken !== '' && !options.signOutInFlight() && currentContextBinding() === null;
    if (reason === 'signed-out' && lacksContext) options.refreshProductContextInBackground(userToken);
    return reason;
  }

  async function pollDeviceNodeTasks(signal: AbortSignal): Promise<DevicePollOutcome> {
    if (!signedIn()) return SKIPPED;
    if (actions.deviceNodeId === '') {
      try {
        await desktop.registerDesktopDevice(getUserToken(), 'device_registered');
      } catch (error) {
        return failedPollOutcome(error);
      }
      if (signal.aborted) return SKIPPED;
    }
    const waitMs = hasRecentVaultWork() ? 0 : DESKTOP_DEVICE_CLAIM_WAIT_MS;
    return actions.poll(desktop.desktopDeviceMetadata(), { waitMs, signal });
  }

  async function pollAndTell(signal: AbortSignal): Promise<DevicePollOutcome> {
    const outcome = await pollDeviceNodeTasks(signal);
    polled.tell(outcome);
    return outcome;
  }

  const createPoller = (poll: DevicePollSchedulerOptions['poll']) =>
    new DevicePollScheduler({
      ...options.pacing,
      poll,
      pauseReason,
      active: () => activity.active() || actions.keepsClaimingWhileHidden() || runStartWhileHidden.active(),
      log,
    });

  const each = (tell: (poller: DevicePollScheduler) => unknown) => () => {
    for (const poller of pollers) tell(poller);
  };
  const wake = each(poller => poller.wake());
  const accelerate = each(poller => poller.accelerate());

  /** Once; who calls again gets the same stop. The window and all that claims must be there by then. */
  function startDeviceNodePolling(): () => void {
    if (stop) return stop;
    pollers.push(createPoller(pollAndTell));
    for (const lane of actions.furtherLanes()) {
      const registered = () => signedIn() && actions.deviceNodeId !== '';
      const claim = (signal: AbortSignal) => lane.claim({ waitMs: DESKTOP_DEVICE_CLAIM_WAIT_MS, signal });
      pollers.push(createPoller(async signal => (registered() ? claim(signal) : SKIPPED)));
    }
    each(poller => poller.start(DEVICE_POLL_STARTUP_DELAY_MS))();
    const ends = [each(poller => poller.stop()), activity.subscribe(accelerate), followPower(), followWindow()];
    stop = () => {
      for (const end of ends.splice(0)) end();
    };
    return stop;
  }

  function followPower() {
    try {
      return listen(options.power, { suspend: each(poller => poller.interrupt('sleep')), resume: wake });
    } catch (error) {
      log.warn('The device poll does not hear of sleep.', error);
      return () => {};
    }
  }

  function followWindow() {
    const window = mainWindow();
    if (!window || window.isDestroyed()) return () => {};
    const pause = each(poller => poller.interrupt('paused'));
    const cameUp = () => {
      wake();
      const userToken = getUserToken();
      if (userToken !== '') options.refreshProductContextInBackground(userToken);
    };
    const focus = () => {
      cameUp();
      options.nudgeDeviceQueue?.();
    };
    return listen(window, { show: cameUp, restore: wake, focus, hide: pause, minimize: pause });
  }

  return {
    startDeviceNodePolling,
    start: startDeviceNodePolling,
    stop: () => stop?.(),
    /** Something for this device to do is known to wait at Core. */
    accelerate,
    /** Another account signed in. */
    resetBackoff() {
      actions.resetRegistrationBackoff();
      each(poller => poller.resetBackoff())();
    },
    /** Called after each poll for device tasks. */
    onPolled: polled.add,
    /** For whoever starts, follows and stops runs. Signing out closes it too. */
    runStartWhileHidden,
    mainWindowHiddenForDevicePoll,
    deviceNodePollPauseReason,
  };
}

function listen<Event extends string>(emitter: Emitter<Event>, listeners: Record<Event, () => void>) {
  const entries = Object.entries(listeners) as [Event, () => void][];
  for (const [event, listener] of entries) emitter.on(event, listener);
  return () => {
    for (const [event, listener] of entries) emitter.removeListener(event, listener);
  };
}
