/**
 * A page belongs to one person. When they leave, it ends, and another one takes its place that knows nothing of them: no
 * module has to forget anybody.
 */
import { pause, systemClock } from '../../shared/clock.ts';
import { nullable, optional, record } from '../../shared/reading/read.ts';
import { oneOf, text } from '../../shared/reading/values.ts';
import { endBridge } from './bridge.ts';
import { handOver } from './carried.ts';
import { createKeptValues } from './kept.ts';
import type { Session } from './session.ts';

/** What the next page still has to tell. */
const handedOn = createKeptValues(() => sessionStorage);
const readEnded = record({
  code: text(120),
  reason: oneOf(['signed_out_elsewhere', 'expired', 'invalid']),
  byDeviceModel: optional(nullable(text(200))),
});

/** Why the session of the page before has ended, until somebody is signed in again. */
export const endedBefore = (): Session['ended'] => handedOn.read('ended', readEnded) ?? null;
export const forgetEnded = (): void => handedOn.write('ended', undefined);

/** Large files may take longer. They are asked for again then, as after a restart. */
const CARRIED_WITHIN_MS = 3_000;

/** `goesOn`: the account that is expected back, whose recordings and files go along. */
export function beginAnew(ended: Session['ended'], goesOn: string | null): void {
  handedOn.write('ended', ended ?? undefined);
  // By then the page is emptied, and what lay over it is put away.
  queueMicrotask(async () => {
    // Whoever holds something back for a moment hands it over now, under the name of the person who wrote it.
    dispatchEvent(new Event('pagehide'));
    endBridge();
    if (goesOn !== null) await Promise.race([handOver(goesOn).catch(() => {}), pause(systemClock, CARRIED_WITHIN_MS)]);
    location.reload();
  });
}
