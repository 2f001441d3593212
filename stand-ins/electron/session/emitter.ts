import { EventEmitter } from 'node:events';

type Listener<Args> = Args extends unknown[] ? (...args: Args) => void : never;

/** An event emitter that knows the names and arguments of its events, so that a misspelt one fails the type check. */
export interface Emitter<Events> {
  on<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this;
  once<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this;
  off<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this;
  addListener<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this;
  removeListener<Name extends keyof Events>(name: Name, listener: Listener<Events[Name]>): this;
  removeAllListeners(name?: keyof Events): this;
  listenerCount(name: keyof Events): number;
  emit<Name extends keyof Events>(name: Name, ...args: Events[Name] extends unknown[] ? Events[Name] : never): boolean;
}

export const Emitter = EventEmitter as unknown as new <Events>() => Emitter<Events>;

/** An event that a listener can stop by `preventDefault`, within its own turn. */
export type PlatformEvent<Facts extends object = object> = {
  preventDefault(): void;
  readonly defaultPrevented: boolean;
} & Facts;

export function platformEvent<Facts extends object>(facts?: Facts): PlatformEvent<Facts> {
  let prevented = false;
  const event = {
    preventDefault() {
      prevented = true;
    },
    get defaultPrevented() {
      return prevented;
    },
  };
  return Object.defineProperties(event, Object.getOwnPropertyDescriptors(facts ?? {})) as PlatformEvent<Facts>;
}
