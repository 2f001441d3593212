/** Proves that a person has just pasted: with the keys of the system, or by a menu. A page can cause neither. */
import { type Clock, systemClock } from '../../../shared/clock.ts';

const PASTE_GESTURE_WINDOW_MS = 3_000;
/** Pointing at the entry of a menu takes a moment. */
const PASTE_MENU_WINDOW_MS = 15_000;

type KeyInput = Pick<Electron.Input, 'type' | 'key' | 'control' | 'meta' | 'alt' | 'shift'>;

export function isPasteKey({ type, key, control, meta, alt }: KeyInput, platform: NodeJS.Platform): boolean {
  if (type !== 'keyDown' || key.toLowerCase() !== 'v' || alt) return false;
  return platform === 'darwin' ? meta && !control : control && !meta;
}

export class PasteGestureLedger {
  readonly #clock: Pick<Clock, 'now'>;
  #step: { at: number; window: number } | null = null;

  constructor(clock: Pick<Clock, 'now'> = systemClock) {
    this.#clock = clock;
  }
  note(input: KeyInput, platform: NodeJS.Platform): void {
    if (isPasteKey(input, platform)) this.#step = { at: this.#clock.now(), window: PASTE_GESTURE_WINDOW_MS };
  }
  noteMenuOpened(): void {
    this.#step = { at: this.#clock.now(), window: PASTE_MENU_WINDOW_MS };
  }
  /** One step serves one paste, and a stale one none. */
  consume(): boolean {
    const step = this.#step;
    this.#step = null;
    if (!step) return false;
    const age = this.#clock.now() - step.at;
    return age >= 0 && age <= step.window;
  }
}

interface MenuLike {
  items: readonly { role?: string | undefined; submenu?: (MenuLike & Partial<MenuEvents>) | undefined }[];
}
interface MenuEvents {
  on(event: 'menu-will-show', heard: () => void): unknown;
}

const watched = new WeakSet<object>();

/** Hears of every menu that can paste. Answers how many there are. */
export function watchPasteMenus(menu: MenuLike, ledger: Pick<PasteGestureLedger, 'noteMenuOpened'>): number {
  let count = 0;
  for (const { submenu } of menu.items) {
    if (!submenu?.on) continue;
    if (!submenu.items.some(({ role }) => role?.toLowerCase().startsWith('paste'))) {
      count += watchPasteMenus(submenu, ledger);
      continue;
    }
    count++;
    if (watched.has(submenu)) continue;
    watched.add(submenu);
    submenu.on('menu-will-show', () => ledger.noteMenuOpened());
  }
  return count;
}
