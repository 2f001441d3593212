import type { Log } from '../../shared/log.ts';

export const QUIT_SIGNALS = ['SIGTERM', 'SIGINT', 'SIGHUP'] as const;
export type QuitSignal = (typeof QUIT_SIGNALS)[number];

export interface QuitSignalOptions {
  app: { quit(): void };
  log: Pick<Log, 'info'>;
  process?: Pick<NodeJS.Process, 'on' | 'removeListener'>;
}

/** Turns each signal that ends a process into an ordered quit. */
export function installQuitSignalCapture({ app, log, process: target = process }: QuitSignalOptions) {
  let first: QuitSignal | null = null;
  const listener = (signal: QuitSignal) => {
    if (!first) {
      first = signal;
      log.info(`Received ${signal}: quitting (host restart).`);
    }
    app.quit();
  };
  for (const signal of QUIT_SIGNALS) target.on(signal, listener);
  return {
    /** The first signal received. It tells a restart of the computer from a person's quit. */
    signal: () => first,
    stop() {
      for (const signal of QUIT_SIGNALS) target.removeListener(signal, listener);
    },
  };
}
