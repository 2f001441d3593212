import { setUpDesk } from './desk.ts';
import { signIn } from './person.ts';

/** The application with somebody signed in. */
export async function openQuickChats() {
  await using opened = new AsyncDisposableStack();
  const { core, start } = opened.use(await setUpDesk());
  const { page, electron } = opened.use(await start());
  await signIn(page, core.people.user);
  const all = opened.move();
  return { core, page, electron, [Symbol.asyncDispose]: () => all.disposeAsync() };
}
