import { setTimeout as pause } from 'node:timers/promises';
import type { Session as ProtocolSession } from '../chromium/connection.ts';

/**
 * What a person could see of a page. `hidden`: it lies in a window and has a size, but is not shown. `nowhere`: it lies
 * in no window, or has no size yet.
 */
export type Sight = 'seen' | 'hidden' | 'nowhere';

/** Features of the browser that the application switched on before it was ready. */
export const features = new Set<string>();

const MOVE_MS = 5000;

/**
 * Chromium draws here whatever is hidden. The platform draws that only for somebody who emulates the focus over the
 * protocol, and all else that waits for a picture of it waits for ever.
 */
export class Drawing {
  sight: () => Sight = () => 'seen';
  emulatesFocus = false;
  #pictures = 0;

  get isOn(): boolean {
    const sight = this.sight();
    return sight === 'seen' || (sight === 'hidden' && this.emulatesFocus);
  }

  /** Before a command of the protocol goes to the page. */
  async admit(session: ProtocolSession, method: string, { type }: Record<string, unknown>) {
    const isPicture = method === 'Page.captureScreenshot';
    const wasLast =
      isPicture && this.sight() === 'hidden' && !features.has('CDPScreenshotNewSurface') && ++this.#pictures % 2 === 0;
    if (this.isOn && !wasLast) return;
    if (isPicture || type === 'mouseWheel') {
      await new Promise((_, fail) => session.onEnd(() => fail(new Error('target closed while handling command'))));
    }
    if (method === 'Input.dispatchMouseEvent') await pause(MOVE_MS, null, { ref: false });
  }
}
