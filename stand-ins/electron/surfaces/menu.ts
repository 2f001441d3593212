import { EventEmitter } from 'node:events';
import { type KeyCombination, matchesInput, parseAccelerator } from './accelerator.ts';
import { record } from './calls.ts';
import { host } from './host.ts';
import { actOnRole, factsOfRole } from './menuRoles.ts';
import { menuPage } from './pages/menuPage.ts';
import { ask, type MenuPick } from './questions.ts';

type Options = Electron.MenuItemConstructorOptions;
type ClickEvent = Electron.KeyboardEvent;

let applicationMenu: Menu | null = null;
let commands = 0;
const keysOf = new WeakMap<object, KeyCombination>();

export class MenuItem {
  readonly commandId = ++commands;
  id: string;
  label: string;
  type: Electron.MenuItem['type'];
  role?: Electron.MenuItem['role'];
  accelerator: string | null;
  registerAccelerator: boolean;
  enabled: boolean;
  visible: boolean;
  checked: boolean;
  toolTip: string;
  submenu?: Menu;
  menu!: Menu;
  /** Takes the event, the focused window and its page, as a click of the system does. */
  click: (event?: ClickEvent, window?: object, page?: object) => void;

  constructor(options: Options) {
    if (!options.type && !options.label && !options.role && !options.submenu) {
      throw new TypeError('Invalid template for MenuItem: must have at least one of label, role or type');
    }
    const role = options.role ? factsOfRole(options.role) : undefined;
    const submenu = options.submenu ?? role?.submenu?.();
    if (submenu) this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : (submenu as unknown as Menu);
    this.id = options.id ?? '';
    this.label = options.label ?? role?.label ?? '';
    this.type = options.type ?? (submenu ? 'submenu' : 'normal');
    if (options.role) this.role = options.role as NonNullable<Electron.MenuItem['role']>;
    this.accelerator = options.accelerator ?? role?.accelerator ?? null;
    if (this.accelerator) keysOf.set(this, parseAccelerator(this.accelerator));
    this.registerAccelerator = options.registerAccelerator ?? !role?.shownOnly;
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    this.checked = options.checked ?? false;
    this.toolTip = options.toolTip ?? '';
    this.click = (event = {}, window = host.focusedWindow() ?? undefined) => {
      if (role && !submenu) actOnRole(role);
      else options.click?.(this as never, window as never, event);
    };
  }
}

export class Menu extends EventEmitter {
  items: MenuItem[] = [];

  static buildFromTemplate(template: (Options | Electron.MenuItem)[]): Menu {
    const menu = new Menu();
    menu.items = template.map(entry => (entry instanceof MenuItem ? entry : new MenuItem(entry as Options)));
    for (const item of menu.items) item.menu = menu;
    return menu;
  }

  static setApplicationMenu(menu: Menu | null) {
    applicationMenu = menu;
    record('Menu.setApplicationMenu', menu && describeMenu(menu));
  }

  static getApplicationMenu(): Menu | null {
    return applicationMenu;
  }

  getMenuItemById(id: string): MenuItem | null {
    for (const item of this.items) {
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id);
      if (found) return found;
    }
    return null;
  }

  popup(options: { window?: object; x?: number; y?: number; callback?: () => void } = {}) {
    record('menu.popup', { ...options, items: describeMenu(this) });
    this.emit('menu-will-show', {});
    const window = options.window ?? host.focusedWindow();
    const surface = window && host.surfaceOf?.(window);
    const at = surface && { x: options.x ?? surface.pressedAt.x, y: options.y ?? surface.pressedAt.y };
    ask('menu', () => menuPage(describeMenu(this), at && { surface, at })).then(pick => {
      const item = pick === null ? null : chooseItem(this, pick);
      // Some systems report the close before the click. Whoever waits for the close has to bear that.
      options.callback?.();
      if (item) clickItem(item);
    });
  }
}

/** A menu as plain data, in the order in which it is drawn. */
export interface DescribedItem {
  id?: string;
  label: string;
  type: MenuItem['type'];
  role?: string;
  accelerator?: string;
  enabled: boolean;
  checked?: boolean;
  /** Where the item stands among all items of its menu, hidden ones included. */
  position: number;
  submenu?: DescribedItem[];
}

export function describeMenu(menu: Menu): DescribedItem[] {
  return menu.items.flatMap((item, position) => {
    if (!item.visible) return [];
    const { id, label, type, role, accelerator, enabled, checked, submenu } = item;
    return {
      ...(id && { id }),
      label,
      type,
      ...(role && { role }),
      ...(accelerator && { accelerator }),
      enabled,
      ...((type === 'checkbox' || type === 'radio') && { checked }),
      position,
      ...(submenu && { submenu: describeMenu(submenu) }),
    };
  });
}

/**
 * Goes to an item as a person does, who opens every submenu on the way. A hidden or disabled item cannot be chosen:
 * that gives null and a warning.
 */
export function chooseItem(menu: Menu, pick: MenuPick): MenuItem | null {
  const way = typeof pick === 'string' ? wayTo(menu, pick) : pick;
  const opened: Menu[] = [];
  let inside: Menu | undefined = menu;
  let found: MenuItem | undefined;
  for (const step of way ?? []) {
    if (found && inside) opened.push(inside);
    found = typeof step === 'number' ? inside?.items[step] : inside?.items.find(item => isNamed(item, step));
    if (!found?.visible || !found.enabled) break;
    inside = found.submenu;
  }
  if (found?.visible && found.enabled) {
    for (const submenu of opened) submenu.emit('menu-will-show', {});
    return found;
  }
  const items = JSON.stringify(describeMenu(menu));
  process.emitWarning(`No menu item can be clicked at ${JSON.stringify(pick)}. The menu: ${items}`);
  return null;
}

/** As it is drawn: one “&” only marks a letter. */
const drawn = (label: string) => label.replace(/&(.?)/g, '$1');
const isNamed = ({ visible, id, label }: MenuItem, name: string) => visible && [id, label, drawn(label)].includes(name);

function wayTo(menu: Menu, name: string): number[] | null {
  const at = menu.items.findIndex(item => isNamed(item, name));
  if (at >= 0) return [at];
  for (const [position, item] of menu.items.entries()) {
    const inner = item.visible && item.submenu ? wayTo(item.submenu, name) : null;
    if (inner) return [position, ...inner];
  }
  return null;
}

export function clickItem(item: MenuItem, event: ClickEvent = {}) {
  if (item.type === 'checkbox') item.checked = !item.checked;
  if (item.type === 'radio') for (const other of radioGroup(item)) other.checked = other === item;
  item.click(event);
}

function radioGroup(item: MenuItem): MenuItem[] {
  const { items } = item.menu;
  const at = items.indexOf(item);
  const before = items.slice(0, at).findLastIndex(other => other.type !== 'radio');
  const after = items.findIndex((other, index) => index > at && other.type !== 'radio');
  return items.slice(before + 1, after < 0 ? undefined : after);
}

/** Runs the item of the application menu that these keys belong to; false leaves the keys to the page. */
export function pressAccelerator(input: Electron.Input): boolean {
  const item = applicationMenu && itemOfKeys(applicationMenu, input);
  if (!item) return false;
  const { alt: altKey, control: ctrlKey, meta: metaKey, shift: shiftKey } = input;
  clickItem(item, { altKey, ctrlKey, metaKey, shiftKey, triggeredByAccelerator: true });
  return true;
}

function itemOfKeys(menu: Menu, input: Electron.Input): MenuItem | undefined {
  for (const item of menu.items) {
    if (!item.visible || !item.enabled) continue;
    const keys = item.registerAccelerator && keysOf.get(item);
    if (keys && matchesInput(keys, input)) return item;
    const inner = item.submenu && itemOfKeys(item.submenu, input);
    if (inner) return inner;
  }
  return undefined;
}
