/** Runs in the window that lies over pages and the desktop and draws the assistant's cursor there. */
import { contextBridge, ipcRenderer } from 'electron';
import {
  IN_APP_BROWSER_OVERLAY_COMMAND_CHANNEL,
  IN_APP_BROWSER_OVERLAY_POINTER_CHANNEL,
} from '../window-contract/browser/overlayMessages.ts';
import { BROWSER_OVERLAY_POINTER_KINDS } from '../window-contract/browser/userTakeoverPolicy.ts';

contextBridge.exposeInMainWorld('veskBrowserOverlay', {
  onCommand(callback: (command: unknown) => void) {
    ipcRenderer.on(IN_APP_BROWSER_OVERLAY_COMMAND_CHANNEL, (_event, command: unknown) => callback(command));
  },
  pointer(x: unknown, y: unknown, kind: unknown) {
    const at = { x: Math.round(Number(x)), y: Math.round(Number(y)) };
    if (!Number.isFinite(at.x) || !Number.isFinite(at.y)) return;
    const known = BROWSER_OVERLAY_POINTER_KINDS.find(one => one === kind) ?? 'move';
    ipcRenderer.send(IN_APP_BROWSER_OVERLAY_POINTER_CHANNEL, { ...at, kind: known });
  },
});
