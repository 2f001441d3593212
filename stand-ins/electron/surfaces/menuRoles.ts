import { host } from './host.ts';

type Role = NonNullable<Electron.MenuItemConstructorOptions['role']>;
type Template = Electron.MenuItemConstructorOptions[];

interface RoleFacts {
  label: string;
  accelerator?: string;
  /** The browser has these keys already: the menu only shows them. */
  shownOnly?: boolean;
  submenu?: () => Template;
  /** A method of the focused window, or of the page that has the keys. */
  window?: string;
  page?: string;
  given?: unknown[];
  act?: () => void;
}

const mac = process.platform === 'darwin';
const separator = { type: 'separator' } as const;
const roles = (...names: (Role | '-')[]): Template => names.map(role => (role === '-' ? separator : { role }));

const editing = (label: string, key?: string): RoleFacts => ({
  label,
  shownOnly: true,
  ...(key && { accelerator: `CommandOrControl+${key}` }),
});

const facts: Partial<Record<Role, RoleFacts>> = {
  undo: { ...editing('Undo', 'Z'), page: 'undo' },
  redo: { ...editing('Redo', 'Shift+Z'), page: 'redo' },
  cut: { ...editing('Cut', 'X'), page: 'cut' },
  copy: { ...editing('Copy', 'C'), page: 'copy' },
  paste: { ...editing('Paste', 'V'), page: 'paste' },
  pasteAndMatchStyle: { ...editing('Paste and Match Style', 'Shift+V'), page: 'pasteAndMatchStyle' },
  delete: { ...editing('Delete'), page: 'delete' },
  selectAll: { ...editing('Select All', 'A'), page: 'selectAll' },
  reload: { label: 'Reload', accelerator: 'CmdOrCtrl+R', page: 'reload' },
  forceReload: { label: 'Force Reload', accelerator: 'Shift+CmdOrCtrl+R', page: 'reloadIgnoringCache' },
  toggleDevTools: {
    label: 'Toggle Developer Tools',
    accelerator: mac ? 'Alt+Command+I' : 'Ctrl+Shift+I',
    page: 'openDevTools',
  },
  resetZoom: { ...editing('Actual Size', '0'), page: 'zoom', given: [0] },
  zoomIn: { ...editing('Zoom In', 'Plus'), page: 'zoom', given: [1] },
  zoomOut: { ...editing('Zoom Out', '-'), page: 'zoom', given: [-1] },
  togglefullscreen: { label: 'Toggle Full Screen', shownOnly: true, accelerator: mac ? 'Control+Command+F' : 'F11' },
  minimize: { label: 'Minimize', accelerator: 'CmdOrCtrl+M', window: 'minimize' },
  zoom: { label: 'Zoom', window: 'maximize' },
  close: { label: mac ? 'Close Window' : 'Close', accelerator: 'CmdOrCtrl+W', window: 'close' },
  front: { label: 'Bring All to Front', window: 'focus' },
  quit: {
    label: process.platform === 'win32' ? 'Exit' : 'Quit',
    ...(process.platform !== 'win32' && { accelerator: 'CommandOrControl+Q' }),
    act: () => host.quit(),
  },
  about: { label: 'About' },
  services: { label: 'Services', submenu: () => [] },
  hide: { label: 'Hide', accelerator: 'Command+H', window: 'hide' },
  hideOthers: { label: 'Hide Others', accelerator: 'Command+Alt+H' },
  unhide: { label: 'Show All', window: 'show' },
  appMenu: {
    label: 'Application',
    submenu: () => roles('about', '-', 'services', '-', 'hide', 'hideOthers', 'unhide', '-', 'quit'),
  },
  fileMenu: { label: 'File', submenu: () => roles(mac ? 'close' : 'quit') },
  editMenu: {
    label: 'Edit',
    submenu: () => roles('undo', 'redo', '-', 'cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'),
  },
  viewMenu: {
    label: 'View',
    submenu: () =>
      roles('reload', 'forceReload', 'toggleDevTools', '-', 'resetZoom', 'zoomIn', 'zoomOut', '-', 'togglefullscreen'),
  },
  windowMenu: {
    label: 'Window',
    submenu: () => roles('minimize', 'zoom', ...(mac ? (['-', 'front'] as const) : (['close'] as const))),
  },
  window: { label: 'Window' },
  help: { label: 'Help' },
};

export function factsOfRole(role: string): RoleFacts {
  const known = facts[role as Role];
  if (!known) throw new TypeError(`The menu role ${role} is not offered here.`);
  return known;
}

export function actOnRole({ act, window, page, given = [] }: RoleFacts) {
  act?.();
  if (window) callMember(host.focusedWindow(), window, []);
  if (page) callMember(host.focusedPage(), page, given);
}

function callMember(target: unknown, name: string, given: unknown[]) {
  const method = (target as Record<string, unknown> | null)?.[name];
  if (typeof method === 'function') method.apply(target, given);
}
