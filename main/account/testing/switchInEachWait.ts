import assert from 'node:assert/strict';
import type { LocalCore } from '../../../stand-ins/core/localCore.ts';

export interface SharedDesk {
  core: LocalCore;
  account: { readonly token: string };
  /** The first person of the local Core, or another one. */
  signIn(person?: LocalCore['people']['user']): Promise<unknown>;
}

/**
 * Does the same again and again. Each time somebody else signs in while the next of its requests to Core waits, until it has
 * no further one: nothing may be changed in their name. Gives in how many waits that was.
 */
export async function switchInEachWait(desk: SharedDesk, name: string, wish: () => unknown): Promise<number> {
  const { core, account } = desk;
  for (let waits = 0; ; waits++) {
    await desk.signIn();
    const whose = `Bearer ${account.token}`;
    const [held, answer] = [Promise.withResolvers<true>(), Promise.withResolvers<void>()];
    let left = waits;
    const undo = core.steerAll({
      until: answer.promise,
      when: ({ headers }) => headers.authorization === whose && left-- === 0 && held.resolve(true) === undefined,
    });
    const done = (async () => wish())().then(
      () => false,
      () => false,
    );
    const isHeld = await Promise.race([held.promise, done]);
    if (isHeld) await desk.signIn(core.people.admin);
    const theirs = `Bearer ${account.token}`;
    core.forgetRequests();
    answer.resolve();
    await done;
    undo();
    if (!isHeld) return waits;
    const changed = core
      .requests()
      .filter(({ method, headers }) => method !== 'GET' && headers.authorization === theirs)
      .map(({ method, path }) => `${method} ${path}`);
    assert.deepEqual(changed, [], `${name}: in the next one’s name, after wait ${waits + 1}`);
  }
}
