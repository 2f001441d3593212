import type { Log } from '../../../shared/log.ts';
import { SANDBOX_ATTESTATION_CHANNEL } from '../../../window-contract/events.ts';
import type { IpcSenderEvent, SenderCheck } from './trustedSender.ts';

/** The platform's messages from pages. */
export interface IpcMainCalls<Event> {
  handle(channel: string, listener: (event: Event, ...args: unknown[]) => unknown): void;
  removeHandler(channel: string): void;
  on(channel: string, listener: (event: Event, ...args: unknown[]) => void): unknown;
  removeListener(channel: string, listener: (event: Event, ...args: unknown[]) => void): unknown;
}

/** One-way channels of other views. Their listeners get every message and check the sender themselves. */
export const FOREIGN_SENDER_IPC_CHANNELS: ReadonlySet<string> = new Set([
  'previewSelection:event',
  'surfacePopover:event',
  'surfacePopover:resize',
  SANDBOX_ATTESTATION_CHANNEL,
  'terminalView:ready',
  'terminalView:input',
  'terminalView:resize',
  'terminalView:taken',
  'inAppBrowserOverlay:pointer',
]);

export const untrustedSenderResult = () => ({
  ok: false,
  success: false,
  code: 'ipc_sender_untrusted',
  error: 'This request did not come from the VeskBrell window.',
});

export interface TrustedIpcRegistry<Event> {
  /** Throws when the channel has a handler already. */
  handle(channel: string, listener: (event: Event, ...args: unknown[]) => unknown): void;
  removeHandler(channel: string): void;
  on(channel: string, listener: (event: Event, ...args: unknown[]) => void): void;
  removeListener(channel: string, listener: (event: Event, ...args: unknown[]) => void): void;
  registeredChannels(): string[];
  /** Until this is called, every request is refused. */
  configureTrustedIpcSender(check: SenderCheck<Event>, log: Pick<Log, 'warn'>): void;
}

/** The one way by which a page's message reaches this process: no listener runs for a sender that fails the check. */
export function createTrustedIpcRegistry<Event extends IpcSenderEvent>(
  ipcMain: IpcMainCalls<Event>,
): TrustedIpcRegistry<Event> {
  type Listener = (event: Event, ...args: unknown[]) => void;
  let isTrusted: SenderCheck<Event> = () => false;
  let log: Pick<Log, 'warn'> | null = null;
  const handled = new Set<string>();
  const listeners = new Map<string, Map<Listener, Listener>>();

  function judge(event: Event): boolean | Promise<boolean> {
    try {
      const verdict = isTrusted(event);
      return typeof verdict === 'boolean' ? verdict : verdict.catch(() => false);
    } catch {
      // A frame that is already gone may throw when it is asked.
      return false;
    }
  }

  /** Runs the work for a trusted sender, in the same turn when the answer is known. */
  function guarded<T, U>(kind: 'handle' | 'on', channel: string, event: Event, work: () => T, refused: () => U) {
    const act = (trusted: boolean) => {
      if (trusted) return work();
      log?.warn(
        `Refused IPC ${kind} '${channel}' from a sender that is not the verified, sandboxed main window frame.`,
      );
      return refused();
    };
    const verdict = judge(event);
    return typeof verdict === 'boolean' ? act(verdict) : verdict.then(act);
  }

  return {
    handle(channel, listener) {
      if (handled.has(channel)) throw new Error(`The channel '${channel}' has a handler already.`);
      ipcMain.handle(channel, (event, ...args) =>
        guarded('handle', channel, event, () => listener(event, ...args), untrustedSenderResult),
      );
      handled.add(channel);
    },
    removeHandler(channel) {
      ipcMain.removeHandler(channel);
      handled.delete(channel);
    },
    on(channel, listener) {
      const known = listeners.get(channel) ?? new Map<Listener, Listener>();
      if (known.has(listener)) return;
      const entry: Listener = FOREIGN_SENDER_IPC_CHANNELS.has(channel)
        ? listener
        : (event, ...args) => {
            void guarded(
              'on',
              channel,
              event,
              () => listener(event, ...args),
              () => {},
            );
          };
      ipcMain.on(channel, entry);
      listeners.set(channel, known.set(listener, entry));
    },
    removeListener(channel, listener) {
      const known = listeners.get(channel);
      const entry = known?.get(listener);
      if (!known || !entry) return;
      ipcMain.removeListener(channel, entry);
      known.delete(listener);
      if (known.size === 0) listeners.delete(channel);
    },
    registeredChannels: () => [...new Set([...handled, ...listeners.keys()])].sort(),
    configureTrustedIpcSender(check, to) {
      isTrusted = check;
      log = to;
    },
  };
}
