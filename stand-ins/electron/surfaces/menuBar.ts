import { host } from './host.ts';
import { chooseItem, clickItem, type DescribedItem, describeMenu, Menu } from './menu.ts';
import { menuBarPage } from './pages/menuPage.ts';
import { trays } from './tray.ts';

// Trays follow the menus of the application; their positions begin here.
const FIRST_TRAY = 1000;

let opened: AbortController | undefined;

/** A small page with what the system's menu bar and tray would offer a person. Opened again, it comes to the front. */
export async function openMenuBar(): Promise<void> {
  if (!host.person) return;
  opened?.abort();
  opened = new AbortController();
  let shown = items();
  const page = menuBarPage(shown, way => {
    // The menus may have changed since they were drawn: then the person looks again first.
    const isCurrent = JSON.stringify(shown) === JSON.stringify(items());
    if (way && isCurrent) click(way);
    shown = items();
    return shown;
  });
  await host.person.ask(page, opened.signal).catch(() => {});
}

function items(): DescribedItem[] {
  const menu = Menu.getApplicationMenu();
  const offered = [...trays.values()].map(({ toolTip, menu }, index) => ({
    label: toolTip || 'Tray',
    type: 'submenu' as const,
    enabled: true,
    position: FIRST_TRAY + index,
    submenu: menu ? describeMenu(menu) : [],
  }));
  return [...(menu ? describeMenu(menu) : []), ...offered];
}

function click([first, ...rest]: number[]) {
  const isTray = first !== undefined && first >= FIRST_TRAY;
  const menu = isTray ? [...trays.values()][first - FIRST_TRAY]?.menu : Menu.getApplicationMenu();
  const item = menu && chooseItem(menu, isTray ? rest : [first ?? 0, ...rest]);
  if (item) clickItem(item);
}
