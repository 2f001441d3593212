type MenuItem = Electron.MenuItemConstructorOptions;

export interface TerminalSshAgentOptions {
  /** Whether the person has an agent that could be handed on. */
  hasAgent(): boolean;
  /** Asks the person; the window's page has no part in it. */
  confirm(): Promise<boolean>;
  /** Draws the menus that show the switch anew: a click has changed its mark already. */
  redraw(): void;
}

export type TerminalSshAgent = ReturnType<typeof createTerminalSshAgent>;

/** The switch by which terminals get the person's SSH agent. It stands in the tray and in the application menu. */
export function createTerminalSshAgent({ hasAgent, confirm, redraw }: TerminalSshAgentOptions) {
  let isOn = false;
  let isAsking = false;
  let changed: (on: boolean) => void = () => {};

  async function toggle() {
    if (isAsking) return;
    isAsking = true;
    try {
      if (isOn || (await confirm())) {
        isOn = !isOn;
        changed(isOn);
      }
    } finally {
      isAsking = false;
      redraw();
    }
  }

  return {
    /** Shows what is stored; nobody is asked and nobody told. */
    set(on: boolean) {
      isOn = on;
    },
    onChange(listener: (on: boolean) => void) {
      changed = listener;
    },
    toggle,
    menuItem: (zh: boolean): MenuItem => ({
      id: 'terminal-ssh-agent',
      type: 'checkbox',
      label: zh ? '在终端中使用我的 SSH 代理' : 'Use My SSH Agent in Terminals',
      checked: isOn,
      enabled: isOn || hasAgent(),
      click: () => void toggle(),
    }),
  };
}
