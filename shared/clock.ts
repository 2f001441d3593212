/** Time as an option: what waits or measures takes a clock, so that tests can own it. */
export interface Clock {
  /** Milliseconds since 1970. It may jump: people set clocks. */
  now(): number;
  /** Runs `work` once, `ms` from now. The wait never keeps the process alive. */
  after(ms: number, work: () => void): Cancel;
}

export type Cancel = () => void;

export const systemClock: Clock = {
  now: () => Date.now(),
  after(ms, work) {
    // A timer takes 31 bits; a longer wait would fire at once.
    const timer: unknown = setTimeout(work, Math.min(Math.max(0, ms), 2 ** 31 - 1));
    if (typeof timer === 'object' && timer !== null && 'unref' in timer) (timer as { unref(): void }).unref();
    return () => clearTimeout(timer as number);
  },
};

/**
 * Milliseconds since a moment that was kept. One that lies ahead was kept before somebody set the clock back: it counts as
 * long past, or whatever waits for it would wait for hours.
 */
export function passedSince(clock: Pick<Clock, 'now'>, moment: number): number {
  const passed = clock.now() - moment;
  return passed >= 0 ? passed : Number.POSITIVE_INFINITY;
}

/**
 * The time of a clock, which goes on from where it was when somebody sets the clock back. For moments that are kept in
 * memory and compared with each other; nobody is to be shown them.
 */
export function steadyNow(clock: Pick<Clock, 'now'>): () => number {
  let last = Number.NEGATIVE_INFINITY;
  let setBackBy = 0;
  return () => {
    const now = clock.now() + setBackBy;
    if (now < last) setBackBy += last - now;
    last = Math.max(last, now);
    return last;
  };
}

export const steadyClock = (clock: Clock): Clock => ({
  now: steadyNow(clock),
  after: (ms, work) => clock.after(ms, work),
});

/** Runs `work` every `ms`, first one `ms` from now. */
export function every(clock: Clock, ms: number, work: () => void): Cancel {
  let cancel: Cancel;
  const next = () => {
    cancel = clock.after(ms, () => {
      next();
      work();
    });
  };
  next();
  return () => cancel();
}

/** Resolves after `ms`, or at once when the signal aborts; it never rejects. */
export function pause(clock: Clock, ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise(resolve => {
    if (signal?.aborted) return resolve();
    const end = () => {
      cancel();
      signal?.removeEventListener('abort', end);
      resolve();
    };
    const cancel = clock.after(ms, end);
    signal?.addEventListener('abort', end);
  });
}
