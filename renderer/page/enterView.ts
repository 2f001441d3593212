import { pause, systemClock } from '../../shared/clock.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { messageField } from './chatField.ts';

const LOOKS = 10;
const LOOK_MS = 50;

/** A page that is loaded anew. */
const LOADS_MS = 200;

/** False where none of the looks found anything. What the person does meanwhile ends them. */
async function lookFor(find: (isOver: () => boolean) => Promise<boolean>, everyMs: number): Promise<boolean> {
  const input = new AbortController();
  const { signal } = input;
  for (const type of ['pointerdown', 'keydown']) {
    addEventListener(type, () => input.abort(), { capture: true, signal });
  }
  let isFound = false;
  for (let looks = 0; looks < LOOKS && !isFound; looks++) {
    await pause(systemClock, everyMs, signal);
    if (signal.aborted) return true;
    isFound = await find(() => signal.aborted);
  }
  input.abort();
  return isFound;
}

async function enter(isBrought: boolean): Promise<boolean> {
  const entered = await ask(api.view.enter(isBrought, ''));
  return !isRefusal(entered) && entered.success;
}

/**
 * Gives the keys to the native view that comes into sight, unless the person does something else by then. False where none
 * has come. `isBrought`: they go on in the chat once it has its password.
 */
export const enterView = (isBrought = false) => lookFor(() => enter(isBrought), LOOK_MS);

/** The same for a page that asks for a password or a code: whoever comes back to it by its tab writes on in its field. */
export const enterSignIn = () =>
  lookFor(async isOver => {
    // A menu has opened.
    if (document.activeElement !== messageField()) return true;
    const found = document.querySelector('.Pane') && (await ask(api.view.showsSecret(true)));
    return found && !isRefusal(found) && found.success && !isOver() ? enter(false) : false;
  }, LOADS_MS);
