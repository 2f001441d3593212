/** Tells the assistant's own input, which a page reports like any other, from the person's. */
import type { Clock } from '../../../shared/clock.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import type { InAppBrowserTabInput } from '../../../window-contract/browser/inAppBrowserContracts.ts';

interface Echo {
  /** Who reports it, and as what: each of them does so once. */
  type: string;
  x: number | null;
  y: number | null;
  until: number;
}

const MOUSE_LIVES_MS = 5_000;
/** A real key soon after is the person's. */
const KEY_LIVES_MS = 1_500;
const MAX_ECHOES = 64;
const NEAR_PX = 2;
const MOUSE_TYPES: Readonly<Record<string, string>> = {
  mouseMoved: 'mouseMove',
  mousePressed: 'mouseDown',
  mouseReleased: 'mouseUp',
  mouseWheel: 'mouseWheel',
};

const numberOf = (value: unknown) => (typeof value === 'number' ? value : null);
const isNear = (a: number | null, b: number | null) => a === null || b === null || Math.abs(a - b) <= NEAR_PX;
const keyType = (type: string) => (type === 'rawKeyDown' ? 'keyDown' : type);

export type Echoes = ReturnType<typeof createEchoes>;

export function createEchoes(clock: Clock, graceMs: number) {
  const expected = new Map<string, Echo[]>();
  const windows = new Map<string, { running: number; until: number }>();
  const live = (tabId: string) => (expected.get(tabId) ?? []).filter(({ until }) => until > clock.now());

  return {
    /** Before the input is sent. */
    expectEcho(tabId: string, method: string, params: unknown) {
      const given = isRecord(params) ? params : {};
      const echoes = live(tabId);
      const type = String(given['type']);
      const add = (name: string, lives: number, x: number | null = null, y: number | null = null) =>
        echoes.push({ type: name, x, y, until: clock.now() + lives });
      if (method === 'Input.dispatchMouseEvent' && Object.hasOwn(MOUSE_TYPES, type)) {
        add(`input-event:${MOUSE_TYPES[type]}`, MOUSE_LIVES_MS, numberOf(given['x']), numberOf(given['y']));
        // Within a frame of another site its place is told from that frame's corner.
        add(`before-mouse-event:${MOUSE_TYPES[type]}`, MOUSE_LIVES_MS);
      }
      if (method === 'Input.dispatchKeyEvent') {
        for (const source of ['input-event', 'before-input-event']) add(`${source}:${keyType(type)}`, KEY_LIVES_MS);
        if (type === 'keyDown' && given['text']) add('input-event:char', KEY_LIVES_MS);
      }
      expected.set(tabId, echoes.slice(-MAX_ECHOES));
    },

    /** True for the assistant's own. Each one counts once. */
    consumeEcho({ tabId, source, type, x, y }: InAppBrowserTabInput): boolean {
      const echoes = live(tabId);
      const at = echoes.findIndex(
        echo => echo.type === `${source}:${keyType(type)}` && isNear(echo.x, x) && isNear(echo.y, y),
      );
      expected.set(tabId, at < 0 ? echoes : echoes.toSpliced(at, 1));
      return at >= 0;
    },

    /** While input is sent into a tab, and shortly after, what its page reports is the assistant's own. */
    async dispatch<T>(tabId: string, send: () => Promise<T>): Promise<T> {
      const window = windows.get(tabId) ?? { running: 0, until: 0 };
      windows.set(tabId, window);
      window.running++;
      try {
        return await send();
      } finally {
        window.running--;
        window.until = clock.now() + graceMs;
      }
    },
    isDispatching(tabId: string): boolean {
      const window = windows.get(tabId);
      return window !== undefined && (window.running > 0 || clock.now() <= window.until);
    },
    forget(tabId: string) {
      expected.delete(tabId);
      windows.delete(tabId);
    },
  };
}
