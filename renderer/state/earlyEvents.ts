import type { WindowApi } from '../../window-contract/api.ts';
import type { RendererEventChannel } from '../../window-contract/events.ts';

type Subscribe = (listener: (payload: unknown) => void) => () => void;

interface Late {
  event: string;
  listener(payload: unknown): void;
  subscribe: Subscribe;
  /** Null until it has heard what came before. */
  stop: (() => void) | null;
}

/** Pressed for what is in sight at that moment. Later it would start a recording that nobody expects. */
const AT_ONCE_OR_NEVER = new Set(['speech.onShortcut']);

/**
 * Most features are loaded after the first page, and what the main process told by then would pass them by. So until
 * `allListen` every event is noted, and who begins to listen hears first what came before. It is told in the order in
 * which it happened, also where one event begins something and another ends it.
 */
export function withEarlyEvents(from: WindowApi, channels: readonly RendererEventChannel[]) {
  let told: { event: string; payload: unknown }[] = [];
  const late = new Set<Late>();
  const stops: (() => void)[] = [];

  function catchUp() {
    const all = [...late];
    late.clear();
    for (const { event, payload } of told) {
      for (const one of all) {
        if (one.event !== event || one.stop) continue;
        try {
          one.listener(payload);
        } catch (error) {
          reportError(error);
        }
      }
    }
    for (const one of all) one.stop ??= one.subscribe(one.listener);
  }

  let isOver = false;
  function noted(event: string, from: Subscribe): Subscribe {
    const subscribe: Subscribe = listener => from(payload => void (isOver || listener(payload)));
    if (AT_ONCE_OR_NEVER.has(event)) return subscribe;
    stops.push(subscribe(payload => void told.push({ event, payload })));
    return listener => {
      if (!told.some(one => one.event === event)) return subscribe(listener);
      const one: Late = { event, listener, subscribe, stop: null };
      // Not at once: a module that listens while it loads has not run to its end.
      if (late.size === 0) setTimeout(catchUp, 0);
      late.add(one);
      return () => {
        late.delete(one);
        one.stop?.();
        one.stop = () => {};
      };
    };
  }

  const general = new Map<string, Subscribe>(
    channels.map(channel => [channel, noted(channel, listener => from.on(channel, listener))]),
  );
  /** No answer ever comes: nothing goes on after it. */
  const untilOver = (member: unknown) =>
    typeof member === 'function'
      ? (...given: unknown[]) => (isOver ? new Promise(() => {}) : member(...given))
      : member;
  const api: Record<string, unknown> = {
    ...from,
    on: (channel: string, listener: never) => general.get(channel)?.(listener) ?? (() => {}),
  };
  for (const [area, group] of Object.entries(from)) {
    if (typeof group !== 'object') continue;
    const events = Object.entries<unknown>(group).filter(([name]) => /^on[A-Z]/.test(name)) as [string, Subscribe][];
    const own = events.map(([name, subscribe]) => [name, noted(`${area}.${name}`, subscribe)] as const);
    const asked = Object.entries<unknown>(group).map(([name, member]) => [name, untilOver(member)]);
    api[area] = { ...Object.fromEntries(asked), ...Object.fromEntries(own) };
  }

  return {
    api: api as unknown as WindowApi,
    /** From now on this page asks for nothing and hears nothing: who comes next has a page of their own. */
    endBridge(): void {
      isOver = true;
    },
    /** Nobody comes any more for what is over. */
    allListen(): void {
      catchUp();
      for (const stop of stops.splice(0)) stop();
      told = [];
    },
  };
}
