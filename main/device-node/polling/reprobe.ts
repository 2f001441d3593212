import type { Clock } from '../../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../../shared/deadline.ts';

/** Something that an older Core refuses: it is offered again only after `ms`. */
export function createReprobe(clock: Clock, ms: number) {
  let refused: Deadline | null = null;
  return {
    allowed: (): boolean => timeLeft(clock, refused) === 0,
    refuse(): void {
      refused = deadlineIn(clock, ms);
    },
    /** Core took it after all. */
    accept(): void {
      refused = null;
    },
  };
}
