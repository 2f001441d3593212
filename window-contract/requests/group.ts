/**
 * What pages see of a subject is a group of methods. `conversation:loadMessages` is `api.conversation.loadMessages(…)`,
 * and the event `admin:stepUpChanged`, which is none of the general ones, is `api.admin.onStepUpChanged(listener)`.
 */
import { isRecord } from '../../shared/reading/read.ts';
import { cut } from '../../shared/reading/values.ts';
import type { Answer, AskedArguments } from './request.ts';

export type Unsubscribe = () => void;

/** What an event carries, as the page may see it. */
export interface EventRow<Payload> {
  shape(payload: unknown): Payload;
}
/** `event<Payload>()` hands on what the main process sent; a function beside it leaves something out. */
export const event = <Payload>(shape = (payload: unknown) => payload as Payload): EventRow<Payload> => ({ shape });

export type AreaOf<Channel> = Channel extends `${infer Area}:${string}` ? Area : never;

/** One method for each request of an area, and one for each of its own events. */
export type PlainGroup<Area extends string, Requests, Events = unknown> = {
  [C in keyof Requests as C extends `${Area}:${infer Action}` ? Action : never]: (
    ...args: AskedArguments<Requests[C]>
  ) => Promise<Answer<Requests[C]>>;
} & {
  [C in keyof Events as C extends `${Area}:${infer Name}` ? `on${Capitalize<Name>}` : never]: (
    listener: (payload: Events[C] extends EventRow<infer Payload> ? Payload : never) => void,
  ) => Unsubscribe;
};

/** For a group that follows an event itself, whoever else does. */
export type Hear = (channel: string, listener: (payload: unknown) => void) => Unsubscribe;

// What a page passes becomes plain, bounded data before it is sent. The main process reads it again.

/** Stands for a record that a page did not hand over. */
export const NOTHING = {} as never;

/** Any value as text; a missing one is the empty text. */
export const textOf = (value: unknown, max = Number.POSITIVE_INFINITY): string =>
  value === undefined || value === null ? '' : cut(String(value), max);
/** Text only where there is some to begin with. */
export const textIfGiven = (value: unknown, max: number): string | undefined =>
  typeof value === 'string' ? cut(value, max) : undefined;
type Members<Shape> = {
  [Name in keyof Required<Shape>]: Record<never, never> extends Pick<Shape, Name>
    ? Shape[Name] | undefined
    : Shape[Name];
};
/** A record whose members all have to be named, so that a new one isn't left behind here. Those without a value go. */
export const shaped = <Shape extends object>(members: Members<NoInfer<Shape>>): Shape =>
  Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as Shape;
/** One of a closed set; anything else is the fallback. */
export const choiceOf = <const T extends string>(value: unknown, choices: readonly T[], fallback: NoInfer<T>): T =>
  choices.find(choice => choice === value) ?? fallback;

/** A place in the window's content, in its own coordinates. */
export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}
/** Null when it is no rectangle. */
export function boundsOf(value: unknown): Bounds | null {
  if (!isRecord(value)) return null;
  const { x, y, width, height } = value;
  return [x, y, width, height].every(Number.isFinite) ? ({ x, y, width, height } as Bounds) : null;
}
