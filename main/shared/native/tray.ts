import type { Log } from '../../../shared/log.ts';
import { type AppWindow, focusWindow } from '../window/focusWindow.ts';
import type { TerminalSshAgent } from './terminalSshAgent.ts';

type MenuItem = Electron.MenuItemConstructorOptions;

/** The icon in the system's bar. */
export interface TrayIcon {
  setMenu(template: MenuItem[]): void;
  destroy(): void;
}

/** What a service tells of itself there. Without a click it is only read. */
export interface TrayLine {
  label: string;
  labelZh: string;
  onClick?: () => void;
  /** The icon is there as long as the line is, whatever the person prefers. */
  mustShow?: true;
}

export interface TrayOptions {
  createIcon(onClick: () => void): TrayIcon;
  /** The system's own record of what starts at login. After a change it answers what the system made of it. */
  loginItem: { get(): boolean; set(on: boolean): boolean };
  sshAgent: Pick<TerminalSshAgent, 'set' | 'onChange' | 'menuItem'>;
  /** Of the services, in their order. */
  lines(): readonly TrayLine[];
  quit(): void;
  platform?: NodeJS.Platform;
  log: Pick<Log, 'warn'>;
}

export class TrayManager {
  readonly #options: TrayOptions;
  readonly #showWindow = () => focusWindow(this.#window);
  #window: AppWindow | null = null;
  #icon: TrayIcon | null = null;
  #prefersChinese: () => boolean = () => false;
  #opensAtLogin = false;
  #isWanted = false;
  #iconEnabledChanged: (on: boolean) => void = () => {};
  #autoLaunchChanged: (on: boolean) => void = () => {};

  constructor(options: TrayOptions) {
    this.#options = options;
  }

  init(window: AppWindow, { iconEnabled, prefersChinese }: { iconEnabled: boolean; prefersChinese(): boolean }): void {
    this.#window = window;
    this.#prefersChinese = prefersChinese;
    this.#opensAtLogin = this.#options.loginItem.get();
    this.setIconEnabled(iconEnabled);
  }

  setIconEnabled(enabled: boolean): void {
    this.#isWanted = enabled;
    if (!enabled && !this.#mustShow()) {
      this.destroy();
      return;
    }
    try {
      this.#icon ??= this.#options.createIcon(this.#showWindow);
      this.refreshMenu();
    } catch (error) {
      // Not every Linux desktop has a place for it.
      this.#options.log.warn('The tray icon could not be shown.', error);
    }
  }

  setIconEnabledChangeCallback(callback: (on: boolean) => void): void {
    this.#iconEnabledChanged = callback;
  }

  /** People change it in the system's settings as well. */
  getAutoLaunch(): boolean {
    return this.#noteAutoLaunch(this.#options.loginItem.get());
  }

  setAutoLaunch(on: boolean): boolean {
    return this.#noteAutoLaunch(this.#options.loginItem.set(on));
  }

  setAutoLaunchChangeCallback(callback: (on: boolean) => void): void {
    this.#autoLaunchChanged = callback;
  }

  setTerminalSshAgent(on: boolean): void {
    this.#options.sshAgent.set(on);
    this.refreshMenu();
  }

  /** Switching it on in a menu has then been confirmed by the person. */
  setTerminalSshAgentChangeCallback(callback: (on: boolean) => void): void {
    this.#options.sshAgent.onChange(callback);
  }

  refreshMenu(): void {
    if (!this.#icon && this.#window && this.#mustShow()) this.setIconEnabled(this.#isWanted);
    else if (this.#icon && !this.#isWanted && !this.#mustShow()) this.destroy();
    else this.#icon?.setMenu(this.#template());
  }

  #mustShow(): boolean {
    return this.#options.lines().some(line => line.mustShow);
  }

  destroy(): void {
    this.#icon?.destroy();
    this.#icon = null;
  }

  #noteAutoLaunch(on: boolean): boolean {
    if (on !== this.#opensAtLogin) {
      this.#opensAtLogin = on;
      this.refreshMenu();
    }
    return on;
  }

  #template(): MenuItem[] {
    const { quit, sshAgent, lines, platform = process.platform } = this.#options;
    const zh = this.#prefersChinese();
    const say = (chinese: string, english: string) => (zh ? chinese : english);
    return [
      { label: say('打开 VeskBrell', 'Open VeskBrell'), click: this.#showWindow },
      ...lines().map(({ label, labelZh, onClick }) => ({
        label: say(labelZh, label),
        enabled: onClick !== undefined,
        ...(onClick && { click: onClick }),
      })),
      { type: 'separator' },
      {
        id: 'auto-launch',
        type: 'checkbox',
        label: say('登录时打开', 'Open at Login'),
        checked: this.#opensAtLogin,
        click: () => {
          const on = this.setAutoLaunch(!this.#opensAtLogin);
          // The click has set the mark, whatever the system made of it.
          this.refreshMenu();
          this.#autoLaunchChanged(on);
        },
      },
      {
        id: 'menu-bar-icon',
        type: 'checkbox',
        label:
          platform === 'darwin' ? say('在菜单栏显示图标', 'Show in Menu Bar') : say('显示托盘图标', 'Show Tray Icon'),
        checked: true,
        click: () => {
          this.setIconEnabled(false);
          this.#iconEnabledChanged(false);
        },
      },
      sshAgent.menuItem(zh),
      { type: 'separator' },
      { label: say('退出 VeskBrell', 'Quit VeskBrell'), click: quit },
    ];
  }
}
