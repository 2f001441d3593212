import type { OwnPage, Surface } from '../host.ts';
import type { DescribedItem } from '../menu.ts';
import { type Markup, markup, ownPage, type PageWorld } from './ownPage.ts';

const MAIN_KEY = process.platform === 'darwin' ? 'Cmd' : 'Ctrl';

interface Place {
  surface: Surface;
  at: Electron.Point;
}

/** Answers the positions on the way to the clicked item. Without a place it opens in a window of its own. */
export const menuPage = (items: DescribedItem[], place: Place | null = null): OwnPage =>
  menuList('Menu', items, { place });

/** Stays open: `click` takes the way to the clicked item, or null for a look, and gives the items of that moment. */
export const menuBarPage = (items: DescribedItem[], click: (way: number[] | null) => DescribedItem[]): OwnPage =>
  menuList('Menus', items, { respond: way => rows(click(way as number[] | null)).text });

interface MenuListOptions {
  place?: Place | null;
  respond?: (request: unknown) => unknown;
}

function menuList(title: string, items: DescribedItem[], { place = null, respond }: MenuListOptions): OwnPage {
  // Room for one submenu at a time.
  const rowsShown = items.length + Math.max(0, ...items.map(item => item.submenu?.length ?? 0));
  return ownPage({
    title,
    width: 340,
    height: Math.min(620, 60 + 33 * rowsShown),
    body: markup`<div class="list menu" role="menu">${rows(items)}</div>`,
    data: { stays: respond !== undefined, at: place?.at ?? null },
    script: menuScript,
    ...(respond && { respond }),
    ...(place && { over: place.surface }),
  });
}

const rows = (items: DescribedItem[]) => markup`${items.map(item => row(item, []))}`;

function row(item: DescribedItem, above: number[]): Markup {
  if (item.type === 'separator') return markup`<hr>`;
  const way = [...above, item.position];
  const { label, enabled, submenu, accelerator, checked } = item;
  const role = checked === undefined ? 'menuitem' : 'menuitemcheckbox';
  const state = submenu ? markup` aria-expanded="false"` : checked && markup` aria-checked="true"`;
  return markup`<button data-way="${way.join()}" role="${role}"${state}${!enabled && markup` disabled`}>
<span class="mark" aria-hidden="true">${submenu ? '▸' : checked ? '✓' : ''}</span><span>${label}</span>
<span class="keys">${accelerator?.replace(/(?:CmdOrCtrl|CommandOrControl)/, MAIN_KEY) ?? ''}</span>
</button>${submenu && markup`<div class="inner" hidden>${submenu.map(inner => row(inner, way))}</div>`}`;
}

function menuScript({ data, answer, request }: PageWorld<{ stays: boolean; at: Electron.Point | null }>) {
  const menu = document.querySelector<HTMLElement>('.menu')!;
  const shown = () => [...menu.querySelectorAll<HTMLElement>('button:enabled')].filter(button => button.offsetParent);

  function unfold(button: HTMLElement, open: boolean) {
    button.ariaExpanded = String(open);
    (button.nextElementSibling as HTMLElement).hidden = !open;
    button.querySelector('.mark')!.textContent = open ? '▾' : '▸';
    settle();
  }

  /** At its point, as far as the window has room there. */
  function settle() {
    if (!data.at) return;
    const { offsetWidth, offsetHeight } = menu;
    menu.style.left = `${Math.max(4, Math.min(data.at.x, innerWidth - offsetWidth - 4))}px`;
    menu.style.top = `${Math.max(4, Math.min(data.at.y, innerHeight - offsetHeight - 4))}px`;
  }

  let drawn = '';
  async function draw(way: number[] | null) {
    const next = String(await request(way));
    if (next === drawn) return;
    drawn = next;
    const unfolded = [...menu.querySelectorAll<HTMLElement>('[aria-expanded="true"]')].map(one => one.dataset['way']);
    const focused = (document.activeElement as HTMLElement).dataset['way'];
    menu.innerHTML = next;
    for (const button of menu.querySelectorAll<HTMLElement>('button')) {
      if (button.ariaExpanded && unfolded.includes(button.dataset['way'])) unfold(button, true);
      if (button.dataset['way'] === focused) button.focus();
    }
  }

  menu.onclick = event => {
    const button = (event.target as Element).closest('button');
    if (!button) return;
    const way = button.dataset['way']!.split(',').map(Number);
    if (button.ariaExpanded) unfold(button, button.ariaExpanded === 'false');
    else if (data.stays) void draw(way);
    else answer(way);
  };
  document.onkeydown = event => {
    const buttons = shown();
    const current = document.activeElement as HTMLElement;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) buttons.at((buttons.indexOf(current) + step) % buttons.length)?.focus();
    else if (event.key === 'ArrowRight' && current.ariaExpanded) unfold(current, true);
    else if (event.key === 'ArrowLeft' && current.ariaExpanded) unfold(current, false);
    else if (event.key === 'Escape') answer(null);
    else return;
    event.preventDefault();
  };
  if (data.at) {
    settle();
    window.onresize = settle;
    window.onpointerdown = event => !menu.contains(event.target as Node) && answer(null);
    window.oncontextmenu = event => event.preventDefault();
  }
  if (data.stays) setInterval(draw, 1000, null);
  shown()[0]?.focus();
}
