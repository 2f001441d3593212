import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';

/**
 * At quit the window's page still holds what it tells a moment later, such as the last letters of a draft. It is asked for
 * them while everything that keeps them still runs.
 */
export function createPageFarewell(sendToRenderer: (channel: 'window:quitting', data: Record<string, never>) => void) {
  const { promise, resolve } = Promise.withResolvers<void>();
  return {
    handlers: { 'window:putAway': () => resolve() } satisfies RequestHandlers<unknown>,
    /** Resolves when the page has told all. A page that hangs or is gone never does. */
    ask(): Promise<void> {
      sendToRenderer('window:quitting', {});
      return promise;
    },
  };
}
