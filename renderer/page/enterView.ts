import { pause, systemClock } from '../../shared/clock.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';

const LOOKS = 10;
const LOOK_MS = 50;

/**
 * Gives the keys to the native view that comes into sight, unless the person does something else by then. False where none
 * has come. `isBrought`: they go on in the chat once it has its password.
 */
export async function enterView(isBrought = false): Promise<boolean> {
  const input = new AbortController();
  const { signal } = input;
  for (const type of ['pointerdown', 'keydown']) {
    addEventListener(type, () => input.abort(), { capture: true, signal });
  }
  let isEntered = false;
  for (let looks = 0; looks < LOOKS && !isEntered; looks++) {
    await pause(systemClock, LOOK_MS, signal);
    if (signal.aborted) return true;
    const entered = await ask(api.view.enter(isBrought, ''));
    isEntered = !isRefusal(entered) && entered.success;
  }
  input.abort();
  return isEntered;
}
