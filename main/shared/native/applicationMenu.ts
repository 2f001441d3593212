import type { Log } from '../../../shared/log.ts';
import type { MenuCommand } from '../../../window-contract/eventPayloads.ts';
import type { TerminalSshAgent } from './terminalSshAgent.ts';

type MenuItem = Electron.MenuItemConstructorOptions;

/** Menus that others contribute, in the order in which they stand after the View menu. */
const SECTIONS = ['preview', 'developer'] as const;
export type MenuSection = (typeof SECTIONS)[number];
export type SectionBuilder = (zh: boolean) => MenuItem;

export interface MenuActions {
  command(command: MenuCommand): void;
  openSupport(): void;
}

export interface MenuFacts {
  zh: boolean;
  platform: NodeJS.Platform;
  isPackaged: boolean;
  sshAgent: Pick<TerminalSshAgent, 'menuItem'>;
  sections: readonly MenuItem[];
}

const separator: MenuItem = { type: 'separator' };

/** Every item has a text of its own: the platform's are English only. */
function applicationMenuTemplate(facts: MenuFacts, actions: MenuActions): MenuItem[] {
  const { zh, platform, isPackaged, sshAgent, sections } = facts;
  const isMac = platform === 'darwin';
  const say = (chinese: string, english: string) => (zh ? chinese : english);
  const role = (name: MenuItem['role'], chinese: string, english: string) =>
    ({ role: name, label: say(chinese, english) }) as MenuItem;

  const quit = role('quit', '退出 VeskBrell', 'Quit VeskBrell');
  const settings: MenuItem[] = [
    { label: say('设置…', 'Settings…'), accelerator: 'CmdOrCtrl+,', click: () => actions.command('openSettings') },
    sshAgent.menuItem(zh),
  ];
  const application: MenuItem = {
    label: 'VeskBrell',
    submenu: [
      role('about', '关于 VeskBrell', 'About VeskBrell'),
      separator,
      ...settings,
      separator,
      role('services', '服务', 'Services'),
      separator,
      role('hide', '隐藏 VeskBrell', 'Hide VeskBrell'),
      role('hideOthers', '隐藏其他', 'Hide Others'),
      role('unhide', '全部显示', 'Show All'),
      separator,
      quit,
    ],
  };
  const file: MenuItem = {
    label: say('文件', 'File'),
    submenu: [
      { label: say('新对话', 'New Chat'), accelerator: 'CmdOrCtrl+N', click: () => actions.command('newChat') },
      separator,
      ...(isMac ? [] : [...settings, separator]),
      // Elsewhere the application ends with its window, and people press Ctrl+W for a tab, or for a word in a terminal.
      { ...role('close', '关闭窗口', 'Close Window'), ...(!isMac && { accelerator: 'Alt+F4' }) },
      ...(isMac ? [] : [quit]),
    ],
  };
  const edit: MenuItem = {
    label: say('编辑', 'Edit'),
    submenu: [
      role('undo', '撤销', 'Undo'),
      role('redo', '重做', 'Redo'),
      separator,
      role('cut', '剪切', 'Cut'),
      role('copy', '复制', 'Copy'),
      role('paste', '粘贴', 'Paste'),
      role('pasteAndMatchStyle', '粘贴并匹配样式', 'Paste and Match Style'),
      role('delete', '删除', 'Delete'),
      role('selectAll', '全选', 'Select All'),
    ],
  };
  const view: MenuItem = {
    label: say('显示', 'View'),
    submenu: [
      {
        label: say('显示或隐藏侧边栏', 'Toggle Sidebar'),
        accelerator: 'CmdOrCtrl+B',
        click: () => actions.command('toggleSidebar'),
      },
      {
        label: say('显示或隐藏侧面板', 'Toggle Side Pane'),
        accelerator: 'CmdOrCtrl+J',
        click: () => actions.command('togglePane'),
      },
      separator,
      { label: say('搜索对话', 'Search Chats'), accelerator: 'CmdOrCtrl+K', click: () => actions.command('search') },
      {
        label: say('前往待处理事项', 'Go to Pending Items'),
        accelerator: 'Shift+CmdOrCtrl+A',
        click: () => actions.command('goToWhatWaits'),
      },
      separator,
      role('resetZoom', '实际大小', 'Actual Size'),
      role('zoomIn', '放大', 'Zoom In'),
      // By itself it wants Shift there, to reach the plus of most keyboards.
      ...(isMac ? [] : [{ ...role('zoomIn', '放大', 'Zoom In'), accelerator: 'Ctrl+=', visible: false }]),
      role('zoomOut', '缩小', 'Zoom Out'),
      separator,
      role('togglefullscreen', '切换全屏', 'Toggle Full Screen'),
      ...(isPackaged ? [] : [separator, role('reload', '重新载入', 'Reload')]),
    ],
  };
  const window: MenuItem = {
    role: 'window',
    label: say('窗口', 'Window'),
    submenu: [
      role('minimize', '最小化', 'Minimize'),
      ...(isMac ? [role('zoom', '缩放', 'Zoom'), separator, role('front', '全部置于顶层', 'Bring All to Front')] : []),
    ],
  };
  const help: MenuItem = {
    role: 'help',
    label: say('帮助', 'Help'),
    submenu: [{ label: say('获取支持', 'Get Support'), click: actions.openSupport }],
  };
  return [...(isMac ? [application] : []), file, edit, view, ...sections, window, help];
}

export interface ApplicationMenuOptions {
  show(template: MenuItem[]): void;
  platform: NodeJS.Platform;
  isPackaged: boolean;
  sshAgent: MenuFacts['sshAgent'];
  log: Pick<Log, 'warn'>;
}

export type ApplicationMenu = ReturnType<typeof createApplicationMenu>;

/** The one application menu. The system keeps a copy of what it was given, so each change builds all of it anew. */
export function createApplicationMenu({ show, log, ...facts }: ApplicationMenuOptions) {
  const builders = new Map<MenuSection, SectionBuilder>();
  let installed: { prefersChinese(): boolean; actions: MenuActions } | null = null;

  function rebuild(): boolean {
    if (!installed) return false;
    try {
      const zh = installed.prefersChinese();
      const sections = SECTIONS.flatMap(id => builders.get(id)?.(zh) ?? []);
      show(applicationMenuTemplate({ ...facts, zh, sections }, installed.actions));
      return true;
    } catch (error) {
      log.warn(`Application menu not installed: ${error instanceof Error ? error.message : String(error)}`);
      return false;
    }
  }

  return {
    install(prefersChinese: () => boolean, actions: MenuActions): boolean {
      installed = { prefersChinese, actions };
      return rebuild();
    },
    /** False when no menu is installed. */
    rebuild,
    hasSection: (id: MenuSection) => builders.has(id),
    /** Adds, replaces or, with null, removes a menu. False while no menu is installed; it then comes with the menu. */
    setSection(id: MenuSection, builder: SectionBuilder | null): boolean {
      if (builder) builders.set(id, builder);
      else builders.delete(id);
      return rebuild();
    },
  };
}

interface DeveloperWindow {
  isDestroyed(): boolean;
  webContents: { openDevTools(options: { mode: 'detach' }): void };
}

export const developerConsoleMenuItem = (mainWindow: () => DeveloperWindow | null, isPackaged: boolean): MenuItem => ({
  label: 'Open renderer console (DevTools)',
  enabled: !isPackaged,
  click() {
    const window = mainWindow();
    if (window && !window.isDestroyed()) window.webContents.openDevTools({ mode: 'detach' });
  },
});
