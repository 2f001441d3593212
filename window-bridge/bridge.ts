import { isRecord } from '../shared/reading/read.ts';
import type { RequestMethods, StepUpChange, WindowApi } from '../window-contract/api.ts';
import { windowChannels } from '../window-contract/channels.ts';
import {
  APP_VERSION_ARGUMENT_PREFIX,
  isRendererEventChannel,
  RENDERER_ERROR_CHANNEL,
  STEP_UP_CHANGED_CHANNEL,
} from '../window-contract/events.ts';
import { type IpcEvents, ipcFanoutFor } from './ipcFanout.ts';

export interface Ipc extends IpcEvents {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
}

export interface BridgeFacts {
  argv: readonly unknown[];
  platform: string;
  arch: string;
  sandboxed: boolean;
}

const VERSION = /^[0-9A-Za-z.+-]{1,64}$/;

export function appVersionFromArgv(argv: readonly unknown[]): string | null {
  for (const argument of argv) {
    if (typeof argument !== 'string' || !argument.startsWith(APP_VERSION_ARGUMENT_PREFIX)) continue;
    const version = argument.slice(APP_VERSION_ARGUMENT_PREFIX.length).trim();
    if (VERSION.test(version)) return version;
  }
  return null;
}

/** One method for each request channel, grouped by its area. */
function requestMethods(ipc: Ipc): RequestMethods {
  const areas: Record<string, Record<string, (...args: unknown[]) => Promise<unknown>>> = {};
  for (const channel of Object.keys(windowChannels)) {
    const [area = '', action = ''] = channel.split(':');
    areas[area] ??= {};
    areas[area][action] = (...args) => ipc.invoke(channel, ...args);
  }
  return areas as unknown as RequestMethods;
}

const textOr = (value: unknown, otherwise: string) => (typeof value === 'string' ? value : otherwise);

/** The one plain object that an account is registered with. */
export function registerPayload(input: unknown) {
  const { email, password, name, emailCode, inviteCode } = isRecord(input) ? input : {};
  const code = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  return {
    email: textOr(email, ''),
    password: textOr(password, ''),
    ...(typeof name === 'string' && { name }),
    ...(code(emailCode) && { emailCode: code(emailCode) }),
    ...(code(inviteCode) && { inviteCode: code(inviteCode) }),
  };
}

export function createWindowApi(ipc: Ipc, { argv, platform, arch, sandboxed }: BridgeFacts): WindowApi {
  const methods = requestMethods(ipc);
  return {
    ...methods,
    auth: { ...methods.auth, register: registration => methods.auth.register(registerPayload(registration)) },
    minimizeWindow: methods.window.minimize,
    maximizeWindow: methods.window.maximize,
    closeWindow: methods.window.close,
    quitApp: methods.window.quit,
    on(channel, callback) {
      if (!isRendererEventChannel(channel)) return () => {};
      return ipcFanoutFor(ipc).subscribe(channel, payload => callback(payload as never));
    },
    removeAllListeners: channel => ipcFanoutFor(ipc).reset(channel),
    onStepUpChanged(listener) {
      const heard = (_event: unknown, payload: unknown) => {
        const { signedIn, code } = isRecord(payload) ? payload : {};
        const change: StepUpChange = { signedIn: signedIn === true, ...(typeof code === 'string' && { code }) };
        listener(change);
      };
      ipc.on(STEP_UP_CHANGED_CHANNEL, heard);
      return () => void ipc.removeListener(STEP_UP_CHANGED_CHANNEL, heard);
    },
    reportRendererError: report => ipc.send(RENDERER_ERROR_CHANNEL, report),
    platform,
    arch,
    version: appVersionFromArgv(argv) ?? '1.1.1',
    appName: 'VeskBrell',
    nativeApprovalReview: true,
    sandboxed,
  };
}
