import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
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

/** The person changes it, the other side does it, and its answer is lost: then the window says what is so, and nothing else. */
async function changeInSilence(at: Place, change: Change, lose: Loss): Promise<void> {
  const { page, desk } = at;
  const { name, by } = change;
  await change.open(at);
  const before = await change.shown(at);
  await page.evaluate(() => {
    const said = new Set<string>();
    const look = () => {
      for (const one of document.querySelectorAll('.Notice[data-kind="error"], [role="alert"]'))
        said.add(one.textContent);
    };
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true });
    Object.assign(window, { said });
  });
  const lost = Promise.withResolvers<void>();
  if (typeof by === 'string') {
    setSwitches(desk.runnerFolder, { lose: { [by]: lose === 'cut' ? 'cut' : 'late' } });
    lost.resolve();
  } else {
    const isIt = (request: { method: string; path: string }) => request.method !== 'GET' && by.test(request.path);
    desk.core.steerAll({ lose, times: 1, when: request => isIt(request) && lost.resolve() === undefined });
  }
  await change.act(at);
  await lost.promise;
  const told = await settledView(at, change, before);
  const said = await page.evaluate(() => [...(window as unknown as { said: Set<string> }).said]);
  if (typeof by === 'string') setSwitches(desk.runnerFolder, {});
  await page.evaluate(() => location.reload());
  // The list at the side may be folded away.
  await page.waitFor(() => document.querySelector('nav, main') !== null);
  const so = await settledView(at, change, before);
  assert.notDeepEqual(so, before, `${name}: it was not done`);
  assert.deepEqual({ told, said }, { told: so, said: [] }, `${name}, its answer lost by “${lose}”`);
}
