/**
 * How requests read arguments of the usual kinds. What is of another kind becomes null, or what stands for nothing: the
 * handler then answers as for any other id that it doesn't know, or text that it can't use.
 */
import { or, orNull, record } from '../../shared/reading/read.ts';
import { bool, number, object, text } from '../../shared/reading/values.ts';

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
