/**
 * For work that any number of callers may ask for at once: one run at a time, and one more for all who asked while it
 * ran. Everybody gets a run that began after the own call.
 */
export class CoalescedFlight<Result = void> {
  #running: Promise<Result> | null = null;
  #queued: Promise<Result> | null = null;

  run(task: () => Result | Promise<Result>): Promise<Result> {
    // Asked first: the run before it may have ended a moment ago.
    if (this.#queued) return this.#queued;
    if (!this.#running) return this.#start(task);
    const next = () => {
      this.#queued = null;
      return this.#start(task);
    };
    this.#queued = this.#running.then(next, next);
    return this.#queued;
  }

  #start(task: () => Result | Promise<Result>): Promise<Result> {
    const run = Promise.resolve()
      .then(task)
      .finally(() => {
        if (this.#running === run) this.#running = null;
      });
    this.#running = run;
    return run;
  }
}
