import { registerRequests } from '../../shared/window/requestRegistrar.ts';
import { accountPageHandlers } from '../accountPageHandlers.ts';
import { accountOnCore } from './accountOnCore.ts';

/** The account with a person signed in, asked as the window asks it. */
export async function accountPages(
  t: Parameters<typeof accountOnCore>[0],
  options: Parameters<typeof accountOnCore>[1] = {},
) {
  const parts = await accountOnCore(t, options);
  const { account, core } = parts;
  const heartbeats: string[] = [];
  const handlers = new Map<string, (event: null, ...args: unknown[]) => Promise<unknown>>();
  const device = {
    async heartbeatDesktopDevice(token: string) {
      heartbeats.push(token);
    },
  };
  registerRequests(
    { handle: (channel, handler) => void handlers.set(channel, handler as never) },
    accountPageHandlers(account, device),
  );
  const { email, password } = core.people.user;
  await account.passwordSignIn.handleAuthLogin(email, password);
  core.forgetRequests();
  return {
    ...parts,
    heartbeats,
    // biome-ignore lint/suspicious/noExplicitAny: tests look into it freely
    ask: (channel: string, ...args: unknown[]): Promise<any> => handlers.get(channel)!(null, ...args),
  };
}
