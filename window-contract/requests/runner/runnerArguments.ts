/**
 * How the Runner's requests read their arguments: texts are only cut. What must have a form is read by the subject's own
 * service, since each has a refusal of its own.
 */
import { or, to } from '../../../shared/reading/read.ts';
import { cut, object, text } from '../../../shared/reading/values.ts';

export const word = (max = 1_024) =>
  or(
    to(text(undefined, 0), value => cut(value, max)),
    '',
  );
export const rootId = word(128);
/** One more than a path may have, so that a long one is refused and never becomes another. */
export const path = word(1_025);
export const id = word(160);
export const wholeText = or(text(undefined, 0), null);
export const options = or(object, null);
