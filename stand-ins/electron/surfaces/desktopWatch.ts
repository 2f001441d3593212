import type { PlayedDesktop } from '../../companion/desktop/desktop.ts';
import type { Picture } from '../../companion/desktop/draw.ts';
import type { Rect } from '../../companion/desktop/parts.ts';
import type { ServedDesktop } from '../../companion/serve.ts';
import { host } from './host.ts';
import { nativeImage } from './nativeImage.ts';
import { type DesktopWish, desktopPage } from './pages/desktopPage.ts';

/** So long after the last step the desktop is drawn again and again; afterwards only when it changes. */
const LIVELY_MS = 10_000;
/** A person who closed the window sees it again with the next run. */
const NEXT_RUN_MS = 30_000;
/** Only a step looks what is in front. */
const OF_STEPS = 'frontmost-app';
const KEYS: Record<string, string> = { Enter: 'return', Backspace: 'delete', Tab: 'tab', Escape: 'escape' };

type Draw = (area: Rect, size: Pick<Picture, 'width' | 'height'>, of: { byPerson: boolean }) => Promise<Picture>;

function wholeOf({ displays }: PlayedDesktop): Rect {
  const right = Math.max(...displays.map(({ bounds }) => bounds.x + bounds.width));
  const bottom = Math.max(...displays.map(({ bounds }) => bounds.y + bounds.height));
  return { x: 0, y: 0, width: right, height: bottom };
}

/** Lets a person watch the played desktop from the first step on, and lend a hand there. */
export function watchDesktop(served: ServedDesktop, draw: Draw): void {
  const { desktop } = served;
  const area = wholeOf(desktop);
  let isOpen = false;
  let steppedAt = Number.NEGATIVE_INFINITY;
  let drawn = -1;

  async function respond(wish: DesktopWish): Promise<string | null> {
    if ('click' in wish) {
      const { x, y, isRight } = wish.click;
      desktop.click({ x: Math.round(x * area.width), y: Math.round(y * area.height) }, { isRight });
    } else if ('key' in wish) {
      const key = KEYS[wish.key] ?? (wish.key.length === 1 ? wish.key : '');
      if (key) await desktop.pressKey(key, wish.modifiers);
    } else if (drawn !== desktop.version || performance.now() - steppedAt < LIVELY_MS) {
      drawn = desktop.version;
      const { data, width, height } = await draw(area, area, { byPerson: true });
      const jpeg = nativeImage.createFromBitmap(Buffer.from(data), { width, height }).toJPEG(85);
      return `data:image/jpeg;base64,${jpeg.toString('base64')}`;
    }
    return null;
  }

  served.onAsked = method => {
    if (method !== OF_STEPS) return;
    const isNewRun = performance.now() - steppedAt > NEXT_RUN_MS;
    steppedAt = performance.now();
    if (isOpen || !isNewRun || !host.person) return;
    isOpen = true;
    drawn = -1;
    const ended = () => void (isOpen = false);
    host.person.ask(desktopPage(respond), new AbortController().signal).then(ended, ended);
  };
}
