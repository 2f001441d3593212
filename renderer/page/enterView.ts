import { pause, systemClock } from '../../shared/clock.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';

const LOOKS = 10;
const LOOK_MS = 50;

/** Gives the keys to the native view that comes into sight, unless the person does something else by then. */
export async function enterView(): Promise<void> {
  const input = new AbortController();
  const { signal } = input;
  for (const type of ['pointerdown', 'keydown']) {
    addEventListener(type, () => input.abort(), { capture: true, signal });
  }
  for (let looks = 0; looks < LOOKS; looks++) {
    await pause(systemClock, LOOK_MS, signal);
    if (signal.aborted) return;
    const entered = await ask(api.view.enter(false, ''));
    if (!isRefusal(entered) && entered.success) break;
  }
  input.abort();
}
