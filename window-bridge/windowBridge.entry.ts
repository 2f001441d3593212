/** Runs in the main window before any script of the page, sandboxed and isolated from it. */
import { contextBridge, ipcRenderer, webFrame, webUtils } from 'electron';
import { API_NAMES } from '../window-contract/api.ts';
import { SANDBOX_ATTESTATION_CHANNEL } from '../window-contract/events.ts';
import { createWindowApi } from './bridge.ts';

const sandboxed = process.sandboxed === true;

ipcRenderer.send(SANDBOX_ATTESTATION_CHANNEL, {
  sandboxed,
  contextIsolated: process.contextIsolated === true,
  processType: process.type,
  webdriver: navigator.webdriver === true,
});

const { argv, platform, arch } = process;
/** Where a file of the page lies on the disk; empty for one that lies nowhere, and for whatever else a page hands over. */
function pathOf(file: File): string {
  try {
    return webUtils.getPathForFile(file);
  } catch {
    return '';
  }
}
const api = createWindowApi(ipcRenderer, {
  argv,
  platform,
  arch,
  sandboxed,
  pathOf,
  zoomFactor: () => webFrame.getZoomFactor(),
});
for (const name of API_NAMES) contextBridge.exposeInMainWorld(name, api);
