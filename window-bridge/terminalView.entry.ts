/** Runs in the terminals' own view before its page: all that this page can reach. */
import { contextBridge, ipcRenderer } from 'electron';
import {
  TERMINAL_VIEW_EVENT_CHANNELS,
  TERMINAL_VIEW_SEND_CHANNELS,
  type TerminalViewApi,
} from '../window-contract/terminal/localTerminalContracts.ts';

const hear =
  <Payload>(channel: string) =>
  (listener: (payload: Payload) => void) => {
    const heard = (_event: unknown, payload: Payload) => listener(payload);
    ipcRenderer.on(channel, heard);
    return () => void ipcRenderer.removeListener(channel, heard);
  };
const number = (value: unknown) => (typeof value === 'number' ? value : 0);

const api: TerminalViewApi = {
  onReset: hear(TERMINAL_VIEW_EVENT_CHANNELS.reset),
  onOutput: hear(TERMINAL_VIEW_EVENT_CHANNELS.output),
  onPaste: hear(TERMINAL_VIEW_EVENT_CHANNELS.paste),
  onExit: hear(TERMINAL_VIEW_EVENT_CHANNELS.exit),
  input(data) {
    if (typeof data === 'string' && data !== '') ipcRenderer.send(TERMINAL_VIEW_SEND_CHANNELS.input, data);
  },
  resize: (cols, rows) =>
    ipcRenderer.send(TERMINAL_VIEW_SEND_CHANNELS.resize, { cols: number(cols), rows: number(rows) }),
  taken: () => ipcRenderer.send(TERMINAL_VIEW_SEND_CHANNELS.taken),
  ready: () => ipcRenderer.send(TERMINAL_VIEW_SEND_CHANNELS.ready),
};
contextBridge.exposeInMainWorld('veskTerminalView', api);
