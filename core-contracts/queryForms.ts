/** Forms of the values that stand in a query. */
export const wholeNumber = /^(?:0|[1-9][0-9]{0,15})$/;
/** A place in a list, as Core handed it out. */
export const cursor = /^[A-Za-z0-9_-]{1,2048}$/;
export const word = /^[A-Za-z][A-Za-z0-9_-]{0,63}$/;
/** What a person typed, or a path of theirs. */
export const freeText = /^[^\0]{0,4096}$/;
