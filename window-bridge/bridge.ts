import { isRecord } from '../shared/reading/read.ts';
import type { WindowApi } from '../window-contract/api.ts';
import {
  APP_VERSION_ARGUMENT_PREFIX,
  isRendererEventChannel,
  RENDERER_ERROR_CHANNEL,
} from '../window-contract/events.ts';
import { makeGroups } from '../window-contract/groups.ts';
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
  /** Where a file lies that a person gave to the page; empty for one that the page has made. */
  pathOf?(file: File): string;
  zoomFactor?(): number;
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

export function createWindowApi(
  ipc: Ipc,
  { argv, platform, arch, sandboxed, pathOf = () => '', zoomFactor = () => 1 }: BridgeFacts,
): WindowApi {
  const groups = makeGroups({
    ask: (channel, ...args) => ipc.invoke(channel, ...args),
    hear(channel, listener) {
      const heard = (_event: unknown, payload: unknown) => listener(payload);
      ipc.on(channel, heard);
      return () => void ipc.removeListener(channel, heard);
    },
  });
  return {
    ...groups,
    attachment: {
      ...groups.attachment,
      droppedFolder: folder => groups.attachment.droppedFolder(pathOf(folder) as never),
      probeVideo(video) {
        const { attachmentId, contentHash, file } = isRecord(video) ? video : {};
        return groups.attachment.probeVideo({ attachmentId, contentHash, path: pathOf(file as File) } as never);
      },
    },
    deviceLocal: {
      ...groups.deviceLocal,
      attach(asked) {
        const { files, ...rest } = isRecord(asked) ? asked : {};
        const paths = Array.isArray(files) ? files.map(pathOf) : [];
        return groups.deviceLocal.attach({ ...rest, paths } as never);
      },
    },
    minimizeWindow: groups.window.minimize,
    maximizeWindow: groups.window.maximize,
    closeWindow: groups.window.close,
    quitApp: groups.window.quit,
    on(channel, callback) {
      if (!isRendererEventChannel(channel)) return () => {};
      return ipcFanoutFor(ipc).subscribe(channel, payload => callback(payload as never));
    },
    removeAllListeners: channel => ipcFanoutFor(ipc).reset(channel),
    onStepUpChanged: groups.admin.onStepUpChanged,
    reportRendererError: report => ipc.send(RENDERER_ERROR_CHANNEL, report),
    zoomFactor,
    platform,
    arch,
    version: appVersionFromArgv(argv) ?? '1.1.1',
    appName: 'VeskBrell',
    nativeApprovalReview: true,
    sandboxed,
  };
}
