import { connection, session } from '../state/stores.ts';

const AT_MOST_EVERY_MS = 60_000;

/**
 * Asks what Core offers a signed-in person, and again when they come back or the network does: a start without one must not
 * hide it for the day.
 */
export function keepLooking(look: () => Promise<unknown>): void {
  let last = Number.NEGATIVE_INFINITY;
  function again(afterMs: number) {
    if (session.get().phase !== 'signedIn' || performance.now() - last < afterMs) return;
    last = performance.now();
    void look();
  }
  session.onSignedIn(() => again(0));
  addEventListener('focus', () => again(AT_MOST_EVERY_MS));
  connection.onChanged(isOnline => void (isOnline && again(0)));
}
