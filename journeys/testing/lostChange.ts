import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { until } from '../../shared/testing/until.ts';
import { setSwitches } from '../../stand-ins/runner/switches.ts';
import { setUpDesk } from './desk.ts';
import type { LaunchedApplication } from './launch.ts';
import { allowDesktop, signIn } from './person.ts';

/** How the answer is lost; that of the Runner by no error. */
type Loss = 'cut' | 'error' | 'late';
const LOSSES: readonly Loss[] = ['cut', 'error', 'late'];

export interface Place extends LaunchedApplication {
  desk: Awaited<ReturnType<typeof setUpDesk>>;
}

/** Something that a person changes in the window. */
export interface Change {
  name: string;
  /** Leads to where it is changed. The window shows the same place after it was loaded anew. */
  open(at: Place): Promise<unknown>;
  act(at: Place): Promise<unknown>;
  /** What the window says of it. */
  shown(at: Place): Promise<unknown>;
  /** The request that does it: its path at Core, or its method at the Runner. */
  by: RegExp | string;
  /** The second press, where that differs and is no dialog's main button. */
  again?(at: Place): Promise<unknown>;
  /** What is left to press once it is done. */
  end?(at: Place): Promise<unknown>;
  /** Not pressed in vain first: the application sends it once more by itself, or tells on the button that it failed. */
  isPressedOnce?: true;
}

const STANDS_MS = 400;
const WAIT_MS = 60_000;

/** Once it has stood still for a while; the last that was shown, where it never differs. */
async function settledView(at: Place, change: Change, before: unknown): Promise<unknown> {
  const end = Date.now() + WAIT_MS;
  for (let last: unknown = before; ; ) {
    await pause(STANDS_MS);
    const now = await change.shown(at);
    const [isSame, isNew] = [
      JSON.stringify(now) === JSON.stringify(last),
      JSON.stringify(now) !== JSON.stringify(before),
    ];
    if ((isSame && isNew && !(await isBusy(at))) || Date.now() > end) return now;
    last = now;
  }
}
const isBusy = ({ page }: Place) => page.evaluate(() => document.querySelector('[aria-busy="true"]') !== null);

/** In the same window, one after the other: they may build on each other. */
export async function changeAllInSilence(
  t: TestContext,
  changes: readonly Change[],
  who: 'user' | 'admin' = 'user',
): Promise<void> {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const at: Place = { ...application, desk };
  await signIn(at.page, desk.core.people[who]);
  await allowDesktop(at.page);
  for (const [index, change] of changes.entries()) {
    await t.test(change.name, () => changeInSilence(at, change, LOSSES[index % LOSSES.length]!));
  }
}

/** All that the window has said of failures since, without what it had said before. */
async function listenForFailures({ page }: Place, before: readonly string[] = []): Promise<() => Promise<string[]>> {
  await page.evaluate(() => {
    const told = () => [...document.querySelectorAll('.Notice[data-kind="error"], [role="alert"]')];
    const texts = () => told().map(one => one.textContent);
    const said = new Set<string>();
    new MutationObserver(() => {
      for (const text of texts()) said.add(text);
    }).observe(document.body, { subtree: true, childList: true });
    Object.assign(window, { failures: () => ({ said: [...said], now: texts() }) });
  });
  return async () => {
    const { said, now } = await page.evaluate(() =>
      (window as unknown as { failures(): { said: string[]; now: string[] } }).failures(),
    );
    return [...new Set([...said.filter(text => !before.includes(text)), ...now])];
  };
}

/** What happens to the next request that does this change. Resolves once it has come. */
function disturb({ desk }: Place, { by }: Change, how: Loss | 'dropped'): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  if (typeof by === 'string') {
    setSwitches(desk.runnerFolder, { lose: { [by]: how === 'cut' ? 'cut' : 'late' } });
    resolve();
  } else {
    const isIt = (request: { method: string; path: string }) => request.method !== 'GET' && by.test(request.path);
    const when = (request: { method: string; path: string }) => isIt(request) && resolve() === undefined;
    desk.core.steerAll({ ...(how === 'dropped' ? { drop: true } : { lose: how }), times: 1, when });
  }
  return promise;
}

const MAIN_BUTTON = '[role="dialog"] button[data-kind="primary"]';
const isDialogOpen = ({ page }: Place) => page.evaluate(() => document.querySelector('[role="dialog"]') !== null);

const quoted = (words: string) => JSON.stringify(words).slice(1, -1);

/** Its request never arrives. The window doesn't say that it was done. Gives what it says instead. */
async function changeInVain(at: Place, change: Change, before: unknown): Promise<string[]> {
  const failures = await listenForFailures(at);
  const dropped = disturb(at, change, 'dropped');
  await change.act(at);
  await dropped;
  await until(`${change.name}: the window says that it was not done`, async () => (await failures()).length > 0);
  await until(`${change.name}: the window rests`, async () => !(await isBusy(at)));
  const said = await failures();
  if (!(await isDialogOpen(at))) {
    const shown = said.reduce((text, words) => text.replace(quoted(words), ''), JSON.stringify(await change.shown(at)));
    assert.equal(shown, JSON.stringify(before), `${change.name}: told as done, and never was`);
  }
  return said;
}

/**
 * The person changes it, and it never arrives. They press again, the other side does it, and its answer is lost: then the
 * window says what is so, and nothing else.
 */
async function changeInSilence(at: Place, change: Change, lose: Loss): Promise<void> {
  const { page, desk } = at;
  const { name, by } = change;
  await change.open(at);
  const before = await change.shown(at);
  const isInVain = !change.isPressedOnce && typeof by !== 'string';
  const saidFirst = isInVain ? await changeInVain(at, change, before) : [];
  const failures = await listenForFailures(at, saidFirst);
  const lost = disturb(at, change, lose);
  if (isInVain && change.again) await change.again(at);
  else if (isInVain && (await isDialogOpen(at))) await page.click(MAIN_BUTTON);
  else await change.act(at);
  await lost;
  await change.end?.(at);
  const told = await settledView(at, change, before);
  const said = await failures();
  if (typeof by === 'string') setSwitches(desk.runnerFolder, {});
  await page.evaluate(() => location.reload());
  // The list at the side may be folded away.
  await page.waitFor(() => document.querySelector('nav, main') !== null);
  const so = await settledView(at, change, before);
  assert.notDeepEqual(so, before, `${name}: it was not done`);
  assert.deepEqual({ told, said }, { told: so, said: [] }, `${name}, its answer lost by “${lose}”`);
}
