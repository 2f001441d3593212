import type { Log } from '../../../shared/log.ts';
import type { WindowChannel } from '../../../window-contract/channels.ts';
import { type RequestGuard, type RequestHandlers, registerRequests, type TrustedRequests } from './requestRegistrar.ts';

export interface Quit {
  /** The signal that ends the process, such as at a restart of the computer; null when a person quits. */
  signal: string | null;
}

/** A subject of this process, as the hub starts and ends it. */
export interface Service<Event, Window> {
  /** What it answers to the window's pages. */
  readonly handlers?: RequestHandlers<Event>;
  /** For those of its requests that are guarded. */
  readonly guard?: RequestGuard<Event>;
  /** The main window is there, and no page has loaded yet. */
  start?(window: Window): unknown;
  /** The quit waits a moment for a promise. Called again, it does nothing more. */
  stop?(quit: Quit): unknown;
}

type Answered<Services> = {
  [Name in keyof Services]: Services[Name] extends { readonly handlers: infer Handlers } ? keyof Handlers : never;
}[keyof Services];
type Complete<Asked, Services> = [Exclude<Asked, Answered<Services>>] extends [never]
  ? unknown
  : { unanswered: Exclude<Asked, Answered<Services>> };

/** Lets services pass that answer all of these requests. Else the compiler misses `unanswered`, and names them there. */
export const answering =
  <Asked extends WindowChannel>() =>
  <Services extends object>(services: Services & Complete<Asked, Services>): Services =>
    services;

export interface ServicesOptions<Event> {
  gate: TrustedRequests<Event>;
  log: Pick<Log, 'error'>;
}

/** Starts the services in their order and ends them the other way round. */
export function createServices<Event, Window>(
  services: Readonly<Record<string, Service<Event, Window>>>,
  { gate, log }: ServicesOptions<Event>,
) {
  let end: Promise<void> | null = null;

  async function endOne(name: string, service: Service<Event, Window>, quit: Quit) {
    try {
      await service.stop?.(quit);
    } catch (error) {
      log.error(`The service ${name} did not end as it should.`, error);
    }
  }

  return {
    start(window: Window): void {
      for (const { handlers = {}, guard } of Object.values(services)) registerRequests(gate, handlers, guard);
      for (const service of Object.values(services)) service.start?.(window);
    },
    /** All of them at once, since the system gives a quit only seconds. */
    async stop(quit: Quit): Promise<void> {
      const endAll = () =>
        Object.entries(services)
          .reverse()
          .map(([name, service]) => endOne(name, service, quit));
      end ??= Promise.all(endAll()).then(() => {});
      await end;
    },
  };
}
