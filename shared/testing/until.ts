/** Only what fails takes so long: on a busy machine anything may take its time. */
const LIMIT_MS = 30_000;
const look = () => new Promise(go => setTimeout(go, 20));

/**
 * Waits until this is so, and gives what it answered. Otherwise it says what never came about.
 * A test that owns the clock moves it in `between`.
 */
export async function until<Found>(
  what: string | (() => string | Promise<string>),
  isSo: () => Found | Promise<Found>,
  between: () => unknown = look,
): Promise<Exclude<Found, false | null | undefined>> {
  const end = performance.now() + LIMIT_MS;
  for (;;) {
    const found = await isSo();
    if (found) return found as Exclude<Found, false | null | undefined>;
    if (performance.now() > end) throw new Error(`Never came about: ${typeof what === 'string' ? what : await what()}`);
    await between();
  }
}
