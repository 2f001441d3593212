/** Runs in the small window beside an element of a preview, before its page: all that this page can reach. */
import { contextBridge, ipcRenderer } from 'electron';
import {
  SURFACE_POPOVER_CONTENT_CHANNEL,
  SURFACE_POPOVER_EVENT_CHANNEL,
  SURFACE_POPOVER_FOCUS_CHANNEL,
  SURFACE_POPOVER_RESIZE_CHANNEL,
  SURFACE_POPOVER_TEXT_LIMIT,
} from '../window-contract/requests/views/surfacePopover.ts';

contextBridge.exposeInMainWorld('veskSurfacePopover', {
  onContent(callback: (content: unknown) => void) {
    ipcRenderer.on(SURFACE_POPOVER_CONTENT_CHANNEL, (_event, content: unknown) => callback(content));
  },
  onFocus(callback: () => void) {
    ipcRenderer.on(SURFACE_POPOVER_FOCUS_CHANNEL, () => callback());
  },
  send(event: { type?: unknown; text?: unknown } | null) {
    const { type, text } = event ?? {};
    ipcRenderer.send(SURFACE_POPOVER_EVENT_CHANNEL, {
      type: typeof type === 'string' ? type : '',
      ...(typeof text === 'string' && { text: text.slice(0, SURFACE_POPOVER_TEXT_LIMIT) }),
    });
  },
  resize(height: unknown) {
    const rounded = Math.round(Number(height));
    if (Number.isFinite(rounded)) ipcRenderer.send(SURFACE_POPOVER_RESIZE_CHANNEL, { height: rounded });
  },
});
