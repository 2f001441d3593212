import { homedir } from 'node:os';
import { join } from 'node:path';
import { app, clipboard, Menu, shell } from 'electron';
import { TERMINAL_VIEW_SEND_CHANNELS } from '../../window-contract/terminal/localTerminalContracts.ts';
import { logger } from '../shared/platform/logger.ts';
import { guardedOpenPath } from '../shared/platform/openPathGuard.ts';
import { capturedMainProcessEnv } from '../shared/platform/processEnvironment.ts';
import {
  mainWindow,
  personAsked,
  prefersChinese,
  processMetrics,
  trustedIpcMain,
} from '../shared/processWide.wiring.ts';
import { mainViewHost, openPartition, openView } from '../shared/views/views.wiring.ts';
import { createTrustedIpcSender } from '../shared/window/trustedSender.ts';
import { openTerminal, type TerminalHub } from './openTerminal.ts';
import {
  type MenuChoice,
  TERMINAL_VIEW_PARTITION,
  terminalViewRequestAllowed,
  terminalViewWebPreferences,
} from './terminalView.ts';

const log = logger.of('terminal');
/** Beside the main process's own code. */
const built = (...path: string[]) => join(import.meta.dirname, '..', ...path);
const pagesFolder = built('terminal-view');

function showContextMenu(items: MenuChoice[], onChoose: (id: MenuChoice['id']) => void): void {
  const menu = Menu.buildFromTemplate(
    items.map(({ id, label, enabled }) => ({ label, enabled, click: () => onChoose(id) })),
  );
  const window = mainWindow();
  menu.popup(window ? { window } : {});
}

function pressMenu(accelerator: string): void {
  const all = Menu.getApplicationMenu()?.items.flatMap(({ submenu }) => submenu?.items ?? []) ?? [];
  all.find(item => item.accelerator === accelerator)?.click();
}

/** Before the first view, and only once: a second one would test each request twice. */
let openedPartition: ReturnType<typeof openPartition> | null = null;
const openTerminalPartition = () =>
  (openedPartition ??= openPartition({
    name: TERMINAL_VIEW_PARTITION,
    admits: ({ url }) => terminalViewRequestAllowed(url, pagesFolder, app.isPackaged),
  }));

export interface DesktopTerminalHub extends TerminalHub {
  store: { get(key: string): unknown };
}

export function openDesktopTerminal({ store, ...hub }: DesktopTerminalHub) {
  const terminal = openTerminal(
    {
      person: personAsked,
      hostWindow: mainViewHost,
      createView(rules) {
        openTerminalPartition();
        const bridge = built('window-bridge', 'terminalView.js');
        return openView(terminalViewWebPreferences(bridge), 'terminal view', rules);
      },
      pageFile: join(pagesFolder, 'index.html'),
      processMetrics,
      prefersChinese,
      clipboardText: async () => {
        try {
          return await clipboard.readText();
        } catch {
          return '';
        }
      },
      pressMenu,
      showContextMenu,
      sshAgentSocket: () =>
        store.get('terminalForwardSshAgent') === true ? capturedMainProcessEnv().sshAuthSock : null,
      openPath: guardedOpenPath(path => shell.openPath(path), log),
      home: homedir(),
      log,
    },
    hub,
  );
  const { ready, input, resize, taken } = TERMINAL_VIEW_SEND_CHANNELS;
  trustedIpcMain.on(ready, terminal.view.handleReady);
  trustedIpcMain.on(input, terminal.view.handleInput);
  trustedIpcMain.on(resize, terminal.view.handleResize);
  trustedIpcMain.on(taken, terminal.view.handleTaken);
  return {
    ...terminal,
    guard: {
      admits: createTrustedIpcSender({ contents: () => mainWindow()?.webContents ?? null, appUrlTrust: () => true }),
      refused(channel: string) {
        log.warn(
          `Refused ${channel}: not the main window's app frame, or no terminal access (folder grant / write token / keystroke).`,
        );
      },
    },
  };
}
