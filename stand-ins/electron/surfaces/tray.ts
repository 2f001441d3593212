import { EventEmitter } from 'node:events';
import { record } from './calls.ts';
import { type DescribedItem, describeMenu, type Menu } from './menu.ts';

/** The trays that stand in the system's bar, oldest first. */
export const trays = new Map<Tray, { toolTip: string; menu: Menu | null }>();

export class Tray extends EventEmitter {
  constructor(image: object | string) {
    super();
    record('new Tray', image);
    trays.set(this, { toolTip: '', menu: null });
  }

  setContextMenu(menu: Menu | null) {
    record('tray.setContextMenu', menu && describeMenu(menu));
    stateOf(this).menu = menu;
  }

  setToolTip(toolTip: string) {
    stateOf(this).toolTip = toolTip;
  }

  destroy() {
    if (trays.delete(this)) record('tray.destroy');
  }
}

function stateOf(tray: Tray) {
  const state = trays.get(tray);
  if (!state) throw new TypeError('Object has been destroyed');
  return state;
}

export interface DescribedTray {
  toolTip: string;
  items: DescribedItem[];
}

export const describeTrays = (): DescribedTray[] =>
  [...trays.values()].map(({ toolTip, menu }) => ({ toolTip, items: menu ? describeMenu(menu) : [] }));
