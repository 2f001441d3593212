/**
 * How requests read arguments of the usual kinds. What is of another kind becomes null, or what stands for nothing: the
 * handler then answers as for any other id that it doesn't know, or text that it can't use.
 */

import { ID_FORMS, type IdName } from '../../core-contracts/ids.ts';
import { hasDotSegment } from '../../core-contracts/routes.ts';
import { ifReads, or, orNull, type Read, type Reader, record, where } from '../../shared/reading/read.ts';
import { any, bool, like, number, object, oneOf, text } from '../../shared/reading/values.ts';
import { type IpcAnswer, request } from './request.ts';

export const idOrNull = orNull(text(512));
/** Of a file, or of an address with its query. */
export const pathOrNull = orNull(text(8_192));
export const recordOrNull = orNull(object);
export const recordOrNone = or(object, Object.freeze({}));
/** True only for `true` itself. */
export const flag = or(bool, false);
export const flagOrNull = orNull(bool);
export const numberOrNull = orNull(number());
/** A place in the window's content. */
export const bounds = record({ x: number(), y: number(), width: number(), height: number() });
export const boundsOrNull = orNull(bounds);

/** Of a request that names a path of Core's. Which paths and methods there are is the subject's to say. */
export const methodAndBody = <const M extends string>(...others: M[]) =>
  or(record({ method: or(oneOf(others), 'GET' as const), body: ifReads(any) }), { method: 'GET' as const });

const routeAsked = record({ method: ifReads(text()), body: ifReads(any) });
export type RouteAsked = Read<typeof routeAsked>;
/**
 * One of Core's routes of a subject, by its path: the subject's table of routes makes the request anew, its body too, and
 * has a code for each refusal.
 */
export const routed = <Answer = IpcAnswer>() =>
  request<[path: string, init?: RouteAsked], Answer>()(pathOrNull, or(routeAsked, {}));

/** An id that can stand in a path of Core's. */
export const pathId = (name: IdName): Reader<string> => where(like(ID_FORMS[name]), id => !hasDotSegment(id));
/** What the work gives, or what the page is told of the argument that it fails at. */
export function tried<T, Failure>(work: () => T, failure: (error: unknown) => Failure): T | Failure {
  try {
    return work();
  } catch (error) {
    return failure(error);
  }
}
/** What such a function gives null for is refused. */
export const parsed =
  <T>(parse: (value: unknown) => T | null): Reader<T> =>
  value =>
    parse(value) ?? undefined;
