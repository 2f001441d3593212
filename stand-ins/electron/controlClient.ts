import type { ChildProcess } from 'node:child_process';
import type { Control } from './control.ts';

type Commands = Record<string, (...args: never[]) => unknown>;

/** The same calls, made from another process. */
export type Remote<C> = {
  [Name in keyof C]: C[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never;
};

interface Request {
  surfaceRequest: { id: number; name: string; args: unknown[] };
}
interface Response {
  surfaceResponse: { id: number; value?: unknown; error?: string };
}

type Channel = Pick<NodeJS.Process, 'on' | 'off' | 'send' | 'channel'>;

/**
 * Lets the parent process call these commands over Node's own message channel. The application scrubs its environment,
 * so nothing but this channel tells it that a test drives it. Does nothing without a parent that listens.
 */
export function serveControl(commands: Commands, channel: Channel = process): () => void {
  if (!channel.send) return () => {};
  const answer = async (message: unknown) => {
    const request = (message as Partial<Request> | null)?.surfaceRequest;
    if (!request) return;
    const { id, name, args } = request;
    const respond = (outcome: { value: unknown } | { error: string }) =>
      channel.send?.({ surfaceResponse: { id, ...outcome } } satisfies Response, () => {});
    try {
      const command = Object.hasOwn(commands, name) ? commands[name] : undefined;
      if (!command) throw new Error(`There is no command ${name}.`);
      respond({ value: await command(...(args as never[])) });
    } catch (error) {
      respond({ error: error instanceof Error ? error.message : String(error) });
    }
  };
  channel.on('message', answer);
  // An application that has nothing left to do ends, whether or not its parent still listens.
  channel.channel?.unref();
  return () => void channel.off('message', answer);
}

/** The parent's half. The child must have been started with an `ipc` entry in its `stdio`. */
export function controlOf<C = Control>(child: ChildProcess): Remote<C> {
  const open = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let last = 0;
  child.on('message', message => {
    const response = (message as Partial<Response> | null)?.surfaceResponse;
    const call = response && open.get(response.id);
    if (!call) return;
    open.delete(response.id);
    if (response.error === undefined) call.resolve(response.value);
    else call.reject(new Error(response.error));
  });
  const end = () => {
    for (const call of open.values()) call.reject(new Error('The application has ended.'));
    open.clear();
  };
  child.on('disconnect', end);

  const call = (name: string, args: unknown[]) =>
    new Promise((resolve, reject) => {
      const id = ++last;
      open.set(id, { resolve, reject });
      child.send({ surfaceRequest: { id, name, args } } satisfies Request, error => {
        if (!error || !open.delete(id)) return;
        reject(error);
      });
    });
  return new Proxy({} as Remote<C>, {
    get: (_, name) =>
      typeof name === 'string' && name !== 'then' ? (...args: unknown[]) => call(name, args) : undefined,
  });
}
