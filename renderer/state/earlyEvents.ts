import type { WindowApi } from '../../window-contract/api.ts';
import type { RendererEventChannel } from '../../window-contract/events.ts';

type Subscribe = (listener: (payload: unknown) => void) => () => void;

/**
 * Most features are loaded after the first page, and what the main process told by then would pass them by. So until
 * `allListen` every event is noted, and whoever begins to listen first hears what came before, in its order.
 */
export function withEarlyEvents(from: WindowApi, channels: readonly RendererEventChannel[]) {
  const told = new Map<string, unknown[]>();
  const stops: (() => void)[] = [];

  function noted(event: string, subscribe: Subscribe): Subscribe {
    stops.push(subscribe(payload => void (told.get(event)?.push(payload) ?? told.set(event, [payload]))));
    return listener => {
      const missed = told.get(event);
      if (!missed) return subscribe(listener);
      let waiting: unknown[] | null = [...missed];
      let isStopped = false;
      const stop = subscribe(payload => (waiting ? waiting.push(payload) : listener(payload)));
      // Not at once: a module that listens while it loads has not run to its end.
      setTimeout(() => {
        const due = waiting ?? [];
        waiting = null;
        for (const payload of due) {
          if (isStopped) return;
          try {
            listener(payload);
          } catch (error) {
            reportError(error);
          }
        }
      }, 0);
      return () => {
        isStopped = true;
        stop();
      };
    };
  }

  const general = new Map<string, Subscribe>(
    channels.map(channel => [channel, noted(channel, listener => from.on(channel, listener))]),
  );
  const api: Record<string, unknown> = {
    ...from,
    on: (channel: string, listener: never) => general.get(channel)?.(listener) ?? (() => {}),
  };
  for (const [area, group] of Object.entries(from)) {
    if (typeof group !== 'object') continue;
    const events = Object.entries<unknown>(group).filter(([name]) => /^on[A-Z]/.test(name)) as [string, Subscribe][];
    const own = events.map(([name, subscribe]) => [name, noted(`${area}.${name}`, subscribe)] as const);
    api[area] = { ...group, ...Object.fromEntries(own) };
  }

  return {
    api: api as unknown as WindowApi,
    /** Nobody comes any more for what is over. */
    allListen(): void {
      for (const stop of stops.splice(0)) stop();
      told.clear();
    },
  };
}
