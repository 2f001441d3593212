/** What a widget's messages may cost the window, before it gives way: half a second within two. */
const MOST_BUSY_MS = 500;
const WITHIN_MS = 2_000;
/** What each takes before anybody hears it: tens of thousands of empty ones keep the window busy, too. */
const PASSED_ON_MS = 0.02;

/** Adds up what work for somebody takes, and tells once it is too much. */
export function createBusyLimit(now = () => performance.now()) {
  let since = now();
  let busy = 0;
  return (work: () => void): boolean => {
    const begun = now();
    if (begun - since > WITHIN_MS) {
      since = begun;
      busy = 0;
    }
    work();
    busy += PASSED_ON_MS + now() - begun;
    return busy > MOST_BUSY_MS;
  };
}
